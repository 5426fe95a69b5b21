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
import { onePer } from "../../store/one-per.ts";

export type ToolKind = "skills" | "plugins" | "mcpServers" | "providers";

/** The person's input. */
export interface HostDraft {
  kind: RemoteTarget["kind"];
  /** "user@host:port", a container or a distribution. */
  address: string;
  /** Empty for the keys that ssh finds by itself. */
  keyFile: string;
  context: string;
  root: string;
  /** Each in the form "kind id". */
  taken: readonly string[];
  withSecrets: boolean;
  /** The host was connected before, so only the choice of tools is new. */
  isKnown: boolean;
}

export interface Connecting {
  requestId: string;
  target: RemoteTarget;
  startedAt: number;
}

/** The connection to a folder on another host. It is made in the background while the person does something else. */
interface HostConnection {
  /** Whether a new session waits for the connection. */
  readonly isOpen: Signal<boolean>;
  readonly draft: Signal<HostDraft>;
  readonly candidates: Signal<RemoteProvisionCandidates | null>;
  readonly connecting: Signal<Connecting | null>;
  readonly problem: Signal<string | null>;
  /** The workspaces that may use the person's account, each with the person's permission. */
  readonly borrowers: Signal<ReadonlySet<string>>;
  lend(workspaceId: string, isLent: boolean): void;
  /** Connects to a known folder and lends it the account again, which the host forgets when its program ends. */
  prepare(workspace: RemoteWorkspace, stopped?: AbortSignal): Promise<void>;
  change(changed: Partial<HostDraft>): void;
  readCandidates(): Promise<void>;
  /** Null when it failed or was cancelled. */
  connect(): Promise<RemoteWorkspace | null>;
  cancel(): void;
}

export const hostConnection = onePer(createHostConnection);

export const toolKey = (kind: ToolKind, id: string) => `${kind} ${id}`;
const ACCESS = [ACCOUNT_PROVIDER, GATEWAY_KEY_PROVIDER].map((id) => toolKey("providers", id));
export const isAccess = (key: string) => ACCESS.includes(key);

export const emptyDraft = (): HostDraft => ({
  ...{ kind: "ssh", address: "", keyFile: "", context: "", root: "~" },
  // Nothing is selected at first: the person decides what is sent to the host.
  ...{ taken: [], withSecrets: false, isKnown: false },
});

/** For a known folder, to connect again and send other tools. */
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
        return { address: target.name ?? target.container, context: target.context ?? "" };
      case "wsl":
        return { address: target.distribution };
    }
  };
  return { ...emptyDraft(), kind: target.kind, root, ...place(), isKnown: true };
}

function createHostConnection(host: Host): HostConnection {
  const draft = signal(emptyDraft());
  const candidates = signal<RemoteProvisionCandidates | null>(null);
  const connecting = signal<Connecting | null>(null);
  const problem = signal<string | null>(null);
  const borrowers = signal<ReadonlySet<string>>(new Set());
  /** The connection over which each workspace got the account. */
  const lentOver = new Map<string, number | undefined>();
  const lend = (workspaceId: string, isLent: boolean) => {
    const others = [...borrowers.peek()].filter((other) => other !== workspaceId);
    borrowers.value = new Set(isLent ? [...others, workspaceId] : others);
  };
  host.onShellEvent((event) => {
    // Permissions don't apply to the next account.
    if (event.kind === "auth") borrowers.value = new Set();
  });
  const change = (changed: Partial<HostDraft>) => {
    draft.value = { ...draft.peek(), ...changed };
  };
  return {
    isOpen: signal(false),
    ...{ draft, candidates, connecting, problem, change, borrowers, lend },
    async prepare({ id, target, root, status, connectedAt }, stopped) {
      const hasAccount = candidates.peek()?.providers.some((provider) => provider.id === ACCOUNT_PROVIDER);
      const isLent = hasAccount && borrowers.peek().has(id);
      if (status === "connected" && (!isLent || lentOver.get(id) === connectedAt)) return;
      const requestId = crypto.randomUUID();
      stopped?.addEventListener("abort", () => void host.request("app/remote/cancel", { requestId }));
      const account = { skills: [], plugins: [], mcpServers: [], providers: [ACCOUNT_PROVIDER] };
      const { workspace } = await host.request("app/remote/attach", {
        ...{ requestId, target, root },
        ...(isLent && { provisioning: { ...account, includeCredentials: true } }),
      });
      if (isLent) lentOver.set(id, workspace.connectedAt);
    },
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
        if (connected) {
          const { taken, isKnown } = draft.peek();
          const isLent = taken.includes(toolKey("providers", ACCOUNT_PROVIDER));
          // For a known host, choosing tools does not change whether the account is lent.
          if (!isKnown || taken.some(isAccess)) lend(connected.id, isLent);
          if (isLent) lentOver.set(connected.id, connected.connectedAt);
        }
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

/** Parses "ana@estufa:2222" or "[::1]:22". Invalid input is passed on, for the host to refuse. */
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
 * The account and the tools' secrets are two choices of the person, but the host has one flag for both; so if only
 * the account is lent, the tools are sent separately.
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
