import { mcpCatalog } from "../../shared/connectors/catalogue.ts";
import type {
  McpAuthState,
  McpServerInfo,
  McpSettingsSnapshot,
  McpToolInfo,
} from "../../shared/connectors/connector-records.ts";
import type { McpServerEntry } from "../../shared/connectors/server-entry.ts";
import { t } from "../../shared/language/ui-language.ts";
import { ompMcpToolName, parseMcpToolName } from "../../shared/permissions/mcp-tool-names.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { log } from "../diagnostics/log.ts";
import { type Environment, scrubHarnessEnvironment } from "../harness/child/command/environment.ts";
import { isVisibleTo } from "./apps/tool-metadata.ts";
import { commandNotFound } from "./probe/probe-failure.ts";
import { isMissingProgram } from "./protocol/server-process.ts";
import { missingVariables } from "./server-probing.ts";
import {
  type McpOauthCredential,
  readOauthCredential,
  setOauthCredential,
} from "./servers/credentials-file.ts";
import {
  type ListPluginServers,
  type ManagedMcpServer,
  managedMcpServers,
  resolveManagedEntry,
} from "./servers/managed-servers.ts";
import { literalSecretHeaderNames, serverTarget } from "./servers/secrets.ts";
import { entryProblem } from "./servers/server-entry.ts";
import { mcpServerMissing } from "./servers/server-registry.ts";
import { forgetTools, rememberTools, setMcpServerMeta } from "./servers/tools-cache.ts";

/** What has just become of a server's sign-in. */
export type AuthTransition =
  | { state: "pending" | "not-required" }
  | { state: "connected"; credential?: McpOauthCredential; tools?: McpToolInfo[] }
  | { state: "needs-login"; error?: string; dropCredential?: boolean }
  | { state: "error"; error: string };

interface AuthOverride {
  state: "pending" | "needs-login" | "error";
  error?: string;
  /** The access token stored at that moment; when another one is stored, the override is out of date. */
  seenToken: string | undefined;
}

interface StatusSources {
  pluginServers: ListPluginServers;
  /** Whether the person is signing in to this server at the moment. */
  isSigningIn(name: string): boolean;
  isProxyActive(): boolean;
  /** Told after every change that the settings show. */
  changed(settings: McpSettingsSnapshot): void;
}

/** The present state of the connectors. All of it is read from files, except how a sign-in is going. */
export class ConnectorStatus {
  readonly #sources: StatusSources;
  readonly #overrides = new Map<string, AuthOverride>();
  readonly #closing = new AbortController();
  /** Aborted at the end of the program: questions to servers end with it. */
  readonly closing = this.#closing.signal;

  constructor(sources: StatusSources) {
    this.#sources = sources;
  }

  /** Throws when the person's own servers can't be read. */
  servers(): ManagedMcpServer[] {
    return managedMcpServers(this.#sources.pluginServers);
  }

  find(name: string): ManagedMcpServer | undefined {
    return this.servers().find((server) => server.name === name);
  }

  /** Fails with a message for the person when there is no such server. */
  get(name: string): ManagedMcpServer {
    const server = this.find(name);
    if (server) return server;
    throw mcpServerMissing(name);
  }

  /** The names of the servers that are on. */
  names(): string[] {
    return this.#enabled().map(({ name }) => name);
  }

  /**
   * Tells whether a plugin's tool would have the name of one of the person's own connectors, so that it gets neither
   * the calls nor the permissions of that one, even while it is away.
   */
  reservedNames(): (server: string, modelToolName: string) => boolean {
    const servers = this.#enabled();
    const names = servers.map(({ name }) => name);
    const own = servers.filter(({ origin }) => origin.kind !== "plugin");
    const ownNames = new Set(own.map(({ name }) => name));
    const ownTools = new Set(
      own.flatMap(({ name, cached }) => (cached?.tools ?? []).map((tool) => ompMcpToolName(name, tool.name))),
    );
    return (server, tool) =>
      !ownNames.has(server) &&
      (ownTools.has(tool) || ownNames.has(parseMcpToolName(tool, names)?.server ?? ""));
  }

  /** The tools that the servers have offered to the agent. */
  toolNames(): string[] {
    return this.#enabled().flatMap(({ name, cached }) =>
      (cached?.tools ?? []).flatMap((tool) =>
        isVisibleTo(tool._meta?.ui, "model") ? ompMcpToolName(name, tool.name) : [],
      ),
    );
  }

  toolsWithViews(): ReadonlySet<string> {
    const views = this.#enabled().flatMap(({ name, cached }) =>
      (cached?.tools ?? []).flatMap((tool) =>
        tool._meta?.ui.resourceUri ? ompMcpToolName(name, tool.name) : [],
      ),
    );
    return new Set(views);
  }

  #enabled(): ManagedMcpServer[] {
    try {
      return this.servers().filter(({ enabled }) => enabled);
    } catch (error) {
      log("mcp", errorMessage(error));
      return [];
    }
  }

  snapshot(): McpSettingsSnapshot {
    const view = { catalog: mcpCatalog(), proxyActive: this.#sources.isProxyActive() };
    try {
      const env = scrubHarnessEnvironment();
      return { servers: this.servers().map((server) => this.#describe(server, env)), ...view };
    } catch (error) {
      log("mcp", "connector view unavailable:", errorMessage(error));
      return { servers: [], ...view, error: errorMessage(error) };
    }
  }

  /** Tells the pages the present settings, and answers them. */
  notify(): McpSettingsSnapshot {
    const settings = this.snapshot();
    this.#sources.changed(settings);
    return settings;
  }

  setAuthState(name: string, transition: AuthTransition): McpSettingsSnapshot {
    try {
      this.#apply(name, transition);
    } catch (error) {
      log("mcp", `auth state of ${name} not persisted:`, errorMessage(error));
      this.#override(name, "error", errorMessage(error));
    }
    return this.notify();
  }

  /** Forgets how the last sign-in went, so that the files alone tell the state; one that is under way stays. */
  clearOverride(name: string): void {
    const isPending = this.#overrides.get(name)?.state === "pending";
    if (!(isPending && this.#sources.isSigningIn(name))) this.#overrides.delete(name);
  }

  rememberProbe(name: string, result: { ok: boolean; tools: McpToolInfo[]; authRequired: boolean }): void {
    if (result.ok) this.clearOverride(name);
    rememberTools(name, result);
  }

  forget(name: string): void {
    forgetTools(name);
    this.#overrides.delete(name);
  }

  dispose(): void {
    this.#closing.abort();
  }

  #apply(name: string, transition: AuthTransition): void {
    const { state } = transition;
    switch (state) {
      case "connected":
        if (transition.credential) setOauthCredential(name, transition.credential);
        if (transition.tools) {
          this.rememberProbe(name, { ok: true, tools: transition.tools, authRequired: false });
        }
        setMcpServerMeta(name, { authRequired: true });
        this.#overrides.delete(name);
        return;
      case "needs-login":
        if (transition.dropCredential) setOauthCredential(name, undefined);
        setMcpServerMeta(name, { authRequired: true });
        if (transition.error) this.#override(name, state, transition.error);
        else this.#overrides.delete(name);
        return;
      case "not-required":
        setMcpServerMeta(name, { authRequired: false });
        this.#overrides.delete(name);
        return;
      case "error":
        this.#override(name, state, transition.error);
        return;
      case "pending":
        this.#override(name, state);
    }
  }

  #override(name: string, state: AuthOverride["state"], error?: string): void {
    const seenToken = readOauthCredential(name)?.accessToken;
    this.#overrides.set(name, { state, seenToken, ...(error !== undefined && { error }) });
  }

  #describe(server: ManagedMcpServer, env: Environment): McpServerInfo {
    const { name, displayName, transport, enabled, origin, auth, description, cached, titles = {} } = server;
    const { entry, missing, unresolved } = resolveManagedEntry(server, { env });
    const { state, error } = this.#authState(server);
    // The names of missing variables stand apart.
    const isTold = unresolved && missing.length > 0;
    const problem = unresolved ? missingVariables(missing) : programProblem(entry, env);
    const authError = error ?? server.error ?? (isTold ? undefined : problem);
    return {
      ...{ name, displayName, transport },
      target: serverTarget(server.entry),
      ...{ enabled, origin, auth },
      authState: state,
      missingVariables: missing.map((variable) => {
        const key = variable.replace(/^user_config\./, "");
        return (Object.hasOwn(titles, key) && titles[key]) || key;
      }),
      storedVariables: Object.keys(server.variables).sort(),
      hasLiteralSecrets: literalSecretHeaderNames(server.entry).length > 0,
      ...(description !== undefined && { description }),
      ...(authError !== undefined && { authError }),
      ...(cached && cached.tools.length > 0 && { tools: cached.tools }),
    };
  }

  #authState({ name, auth, grant, cached }: ManagedMcpServer): { state: McpAuthState; error?: string } {
    const override = this.#overrides.get(name);
    if (override) {
      const isRenewed = grant !== undefined && grant.accessToken !== override.seenToken;
      const hasEnded = override.state === "pending" && !this.#sources.isSigningIn(name);
      if (!isRenewed && !hasEnded) return override;
      this.#overrides.delete(name);
    }
    if (auth === "oauth") return { state: grant ? "connected" : "needs-login" };
    if (auth === "headers" && cached?.authRequired) return { state: "error", error: tokenRefusedMessage() };
    return { state: "not-required" };
  }
}

/** Why a server's program can't start, as far as that can be seen without trying. */
function programProblem(entry: McpServerEntry, env: Environment): string | undefined {
  const { command, env: own } = entry;
  const isMissing = command && isMissingProgram(command, { ...env, ...own });
  return entryProblem(entry) ?? (isMissing ? commandNotFound(command) : undefined);
}

export const tokenRefusedMessage = () =>
  t(
    "O token foi recusado pelo servidor; confira a credencial informada.",
    "The token was refused by the server; check the credential you provided.",
  );
