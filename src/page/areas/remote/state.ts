import { type Signal, signal } from "@preact/signals";
import {
  ACCOUNT_PROVIDER,
  GATEWAY_KEY_PROVIDER,
  type RemoteProvisionCandidates,
  type RemoteToolSelection,
  type RemoteWorkspace,
} from "../../../shared/remote/remote-workspace.ts";
import type { RemoteTarget } from "../../../shared/sessions/remote-target.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import type { Host } from "../../host/bridge.ts";

export type ToolKind = "skills" | "plugins" | "mcpServers" | "providers";

/** What the person enters. */
export interface HostDraft {
  kind: RemoteTarget["kind"];
  /** "user@host:port", a container or a distribution. */
  address: string;
  /** Empty: those that ssh finds by itself. */
  keyFile: string;
  context: string;
  root: string;
  /** As "kind id". */
  taken: readonly string[];
  withSecrets: boolean;
}

export interface Connecting {
  requestId: string;
  target: RemoteTarget;
  startedAt: number;
}

/** The way to a folder on another host. It goes on while the person looks at something else. */
interface HostConnection {
  /** Whether a new session waits for it. */
  readonly isOpen: Signal<boolean>;
  readonly draft: Signal<HostDraft>;
  readonly candidates: Signal<RemoteProvisionCandidates | null>;
  readonly connecting: Signal<Connecting | null>;
  readonly problem: Signal<string | null>;
  /** Whether new sessions on known hosts work with the person's account, as they chose last. */
  readonly lendsAccount: Signal<boolean>;
  change(changed: Partial<HostDraft>): void;
  readCandidates(): Promise<void>;
  /** Null when it failed or was given up. */
  connect(): Promise<RemoteWorkspace | null>;
  cancel(): void;
}

const known = new WeakMap<Host, HostConnection>();

export function hostConnection(host: Host): HostConnection {
  const connection = known.get(host) ?? createHostConnection(host);
  known.set(host, connection);
  return connection;
}

export const toolKey = (kind: ToolKind, id: string) => `${kind} ${id}`;
const ACCESS = [ACCOUNT_PROVIDER, GATEWAY_KEY_PROVIDER].map((id) => toolKey("providers", id));
export const isAccess = (key: string) => ACCESS.includes(key);

export const emptyDraft = (): HostDraft => ({
  ...{ kind: "ssh", address: "", keyFile: "", context: "", root: "~" },
  // Nothing travels before the person has said so.
  ...{ taken: [], withSecrets: false },
});

/** To connect to a known folder once more, and take something else along. */
export function draftOf({ target, root }: RemoteWorkspace): HostDraft {
  const place = () => {
    switch (target.kind) {
      case "ssh": {
        const { user, host, port, identityFile } = target;
        const name = host.includes(":") ? `[${host}]` : host;
        const address = `${user ? `${user}@` : ""}${name}${port ? `:${port}` : ""}`;
        return { address, keyFile: identityFile ?? "" };
      }
      case "docker":
        return { address: target.container, context: target.context ?? "" };
      case "wsl":
        return { address: target.distribution };
    }
  };
  return { ...emptyDraft(), kind: target.kind, root, ...place() };
}

function createHostConnection(host: Host): HostConnection {
  const draft = signal(emptyDraft());
  const candidates = signal<RemoteProvisionCandidates | null>(null);
  const connecting = signal<Connecting | null>(null);
  const problem = signal<string | null>(null);
  const lendsAccount = signal(false);
  const change = (changed: Partial<HostDraft>) => {
    draft.value = { ...draft.peek(), ...changed };
  };
  return {
    isOpen: signal(false),
    lendsAccount,
    ...{ draft, candidates, connecting, problem, change },
    async readCandidates() {
      candidates.value = await host.request("app/remote/provisioning", {});
    },
    async connect() {
      const target = targetOf(draft.peek());
      const requestId = crypto.randomUUID();
      const attempt = { requestId, target, startedAt: Date.now() };
      const isWanted = () => connecting.peek() === attempt;
      connecting.value = attempt;
      problem.value = null;
      try {
        const place = { requestId, target, root: draft.peek().root.trim() };
        let connected: RemoteWorkspace | null = null;
        for (const provisioning of selectionsOf(draft.peek(), candidates.peek())) {
          const answer = await host.request("app/remote/attach", {
            ...place,
            ...(provisioning && { provisioning }),
          });
          if (!isWanted()) return null;
          connected = answer.workspace;
        }
        lendsAccount.value = draft.peek().taken.includes(toolKey("providers", ACCOUNT_PROVIDER));
        return connected;
      } catch (error) {
        if (isWanted()) problem.value = errorMessage(error);
        return null;
      } finally {
        if (isWanted()) connecting.value = null;
      }
    },
    cancel() {
      const attempt = connecting.peek();
      connecting.value = null;
      if (attempt) void host.request("app/remote/cancel", { requestId: attempt.requestId });
    },
  };
}

/** "ana@estufa:2222", "[::1]:22". What it makes of nonsense is for the host to refuse. */
export function targetOf({ kind, address, keyFile, context }: HostDraft): RemoteTarget {
  const name = address.trim();
  if (kind === "wsl") return { kind, distribution: name };
  if (kind === "docker") return { kind, container: name, ...(context.trim() && { context: context.trim() }) };
  const [, user, bracketed, plain, port] =
    /^(?:([^@]*)@)?(?:\[([^\]]+)\]|([^:]+|.*:.*:.*?))(?::(\d+))?$/.exec(name) ?? [];
  return {
    kind,
    host: bracketed ?? plain ?? name,
    ...(user && { user }),
    ...(keyFile.trim() && { identityFile: keyFile.trim() }),
    ...(port && { port: Number(port) }),
  };
}

/**
 * The person lends their account by one choice and their tools' secrets by another, while the host takes one word for
 * both: then what goes without secrets goes by itself.
 */
export function selectionsOf(
  { taken, withSecrets }: Pick<HostDraft, "taken" | "withSecrets">,
  candidates: RemoteProvisionCandidates | null,
): (RemoteToolSelection | undefined)[] {
  const select = (includeCredentials: boolean, isMeant: (key: string) => boolean): RemoteToolSelection => {
    const ids = (kind: ToolKind) =>
      (candidates?.[kind] ?? []).flatMap(({ id }) => {
        const key = toolKey(kind, id);
        return taken.includes(key) && isMeant(key) ? id : [];
      });
    return {
      ...{ skills: ids("skills"), plugins: ids("plugins"), mcpServers: ids("mcpServers") },
      ...{ providers: ids("providers"), includeCredentials },
    };
  };
  const isEmpty = ({ skills, plugins, mcpServers, providers }: RemoteToolSelection) =>
    skills.length + plugins.length + mcpServers.length + providers.length === 0;
  const selections = withSecrets
    ? [select(true, () => true)]
    : [select(true, isAccess), select(false, (key) => !isAccess(key))];
  const wanted = selections.filter((selection) => !isEmpty(selection));
  return wanted.length > 0 ? wanted : [undefined];
}
