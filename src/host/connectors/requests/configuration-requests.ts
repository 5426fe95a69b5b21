/*
 * Carries out the settings requests that list, read, save, switch and delete connectors, and that
 * move written-out header secrets into variables. A save turns the checked draft into an entry by
 * merging it with what is stored, and writes only once the entry has been built: variables first,
 * then the registry, then metadata and status. Edits and deletion are for custom servers; a
 * plugin's server is refused. Secrets go to the page as masks, which a later save swaps back for
 * the stored values. A server left switched on is probed in the background, after the answer has
 * been prepared.
 */
import type {
  EditableMcpServer,
  McpServerDraft,
  McpSettingsSnapshot,
} from "../../../shared/connectors/connector-records.ts";
import type { ConnectorMethods } from "../../../shared/connectors/connector-requests.ts";
import { secretVariableName } from "../../../shared/connectors/secret-names.ts";
import type { McpServerEntry } from "../../../shared/connectors/server-entry.ts";
import { t } from "../../../shared/language/ui-language.ts";
import type { Requests } from "../../../shared/protocol/requests.ts";
import { MCP_SECRET_PLACEHOLDER } from "../../../shared/settings/protocol-constants.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";
import type { Connectors } from "../connectors.ts";
import { probeInBackground } from "../server-probing.ts";
import {
  clearServerCredentials,
  oauthCredentialMatches,
  readOauthCredential,
  readServerVariables,
  serverVariableNames,
  setServerVariables,
  type Variables,
} from "../servers/credentials-file.ts";
import { type ManagedMcpServer, resolveManagedEntry } from "../servers/managed-servers.ts";
import { literalSecretEnvNames, literalSecretHeaderNames } from "../servers/secrets.ts";
import { readServerEntry, stringRecord, validateMcpServerName } from "../servers/server-entry.ts";
import {
  type CustomMcpServer,
  deleteCustomMcpServer,
  listCustomMcpServers,
  saveCustomMcpServer,
  setCustomMcpServerEnabled,
} from "../servers/server-registry.ts";
import { forgetTools, setMcpServerMeta } from "../servers/tools-cache.ts";
import { referencedVariables } from "../servers/variables.ts";
import {
  carriesPlaceholder,
  entryFromDraft,
  invalidParameter,
  mcpServerDraft,
  mergeDraft,
  serverName,
} from "./server-draft.ts";

/** Requests of the settings that change the list of connectors. */
export function configurationRequests(connectors: Connectors): Requests {
  const { status, signIns } = connectors;
  // The snapshot is taken before the probe starts, so the request doesn't wait for the server. The
  // promise can be dropped because askForTools catches its own errors.
  const changed = (name: string, enabled: boolean): McpSettingsSnapshot => {
    const settings = status.notify();
    if (enabled) void askForTools(connectors, name);
    return settings;
  };
  return {
    "mcp/list": () => status.snapshot(),
    "mcp/get"({ name }) {
      const server = status.get(serverName(name));
      // The catalogue id is passed separately because it is read from the managed server, while
      // the other fields come from the registry record.
      return editableMcpServer(customOnly(server), server.catalogId);
    },
    "mcp/save"({ server }) {
      const { name, enabled } = saveServer(connectors, server);
      return changed(name, enabled);
    },
    "mcp/moveSecrets"({ name }) {
      const server = customOnly(status.get(serverName(name)));
      // When no header held a secret nothing was written, so the current snapshot is returned
      // without a notification.
      return moveSecrets(server) ? status.notify() : status.snapshot();
    },
    "mcp/delete"(params) {
      const { name, origin } = status.get(serverName(params.name));
      if (origin.kind === "plugin") {
        throw new Error(
          t(
            "Servidores de plugins são removidos com o plugin.",
            "Plugin servers are removed with their plugin.",
          ),
        );
      }
      // A sign-in under this name is ended before its credentials are cleared, so none is still
      // pending when they go.
      signIns.cancel(name);
      // The credentials first: if the host ended in between, nothing would lead to them any more.
      clearServerCredentials(name);
      deleteCustomMcpServer(name);
      status.forget(name);
      return status.notify();
    },
    "mcp/setEnabled"(params) {
      const { enabled } = params;
      const requested = serverName(params.name);
      // The value is not coerced: a text such as "false" would count as true in the condition that
      // starts the probe.
      if (typeof enabled !== "boolean") throw invalidParameter("enabled");
      const { name, origin } = status.get(requested);
      if (origin.kind === "plugin") throw new Error(enabledInPlugin());
      setCustomMcpServerEnabled(name, enabled);
      return changed(name, enabled);
    },
  } satisfies Pick<Requests, keyof ConnectorMethods>;
}

/**
 * A function and not a constant, so that the text is chosen when the error is raised. The
 * connector test uses it too, for a plugin server that is switched off.
 */
export const enabledInPlugin = () =>
  t(
    "Servidores de plugins são ativados nas configurações do plugin.",
    "Plugin servers are enabled in the plugin settings.",
  );

/** Asks a server that has just been switched on for its tools, unless the person has to sign in first. */
export async function askForTools({ status, tokens }: Connectors, name: string): Promise<void> {
  try {
    // Looked up again by name, so that the probe uses the definition just saved and ends quietly
    // if the server is gone or off.
    const server = status.find(name);
    if (!server?.enabled) return;
    // The await keeps a rejection inside this try block; a bare return would hand it to a caller
    // that ignores the promise.
    if (server.auth !== "oauth") return await probeInBackground(status, server, {});
    const token = await tokens.tokenFor(name, resolvedUrl(server));
    if (token !== undefined) {
      await probeInBackground(status, server, { authorization: `Bearer ${token}` });
    }
  } catch (error) {
    log("mcp", `probe of ${name} failed:`, errorMessage(error));
  }
}

/** The server's address; undefined while a variable in it has no value. */
export function resolvedUrl(server: ManagedMcpServer): string | undefined {
  // An entry without an address, such as a program's, gives undefined as well, so callers can't
  // tell the two cases apart by this result.
  const { entry, unresolved } = resolveManagedEntry(server);
  return unresolved ? undefined : entry.url;
}

const storedServer = (name: string) => listCustomMcpServers().find((server) => server.name === name);

/**
 * Leads from a managed server to its registry record, which is the one that can be edited. The
 * origin is checked before the lookup, so that a plugin's server is not taken for a custom one
 * with an equal name.
 */
function customOnly({ name, origin }: ManagedMcpServer): CustomMcpServer {
  const server = origin.kind === "plugin" ? undefined : storedServer(name);
  if (server) return server;
  throw new Error(
    t("Servidores de plugins são editados no plugin.", "Plugin servers are edited in their plugin."),
  );
}

/**
 * Saves a new or changed server. The checks and the building of the entry can throw and therefore
 * come before the writes. Storing the variables is the first write and can still refuse a value;
 * the registry is then untouched.
 */
function saveServer({ status }: Connectors, value: unknown): { name: string; enabled: boolean } {
  const sent = mcpServerDraft(value);
  const { name } = sent;
  const problem = validateMcpServerName(name);
  if (problem !== undefined) throw new Error(problem);
  const existing = storedServer(name);
  const managed = status.find(name);
  // A name that is managed but absent from the registry belongs to a plugin, and a custom server
  // must not take it over.
  if (!existing && managed) {
    throw new Error(
      t(
        `O nome "${name}" já é usado por um servidor de plugin.`,
        `The name "${name}" is already used by a plugin server.`,
      ),
    );
  }
  // With no stored entry there is no secret to put back, so the mask itself would end up as the
  // value.
  if (!existing && carriesPlaceholder(sent)) {
    throw new Error(
      t(
        `O servidor "${name}" foi removido; abra Configurar novamente.`,
        `The server "${name}" was removed; open Configure again.`,
      ),
    );
  }
  const stored = existing && readServerEntry(existing.entry);
  // A field that the page leaves out counts as unchanged. With A stored and no url sent, A is
  // compared with A and the result is false. For a new server with url A, A is compared with
  // undefined and the result is true.
  const isElsewhere =
    (sent.url ?? stored?.url) !== stored?.url || (sent.command ?? stored?.command) !== stored?.command;
  // Under another address, this name no longer means the catalogue's service.
  const catalogId = sent.catalogId ?? (isElsewhere ? undefined : managed?.catalogId);
  // The id has to be in the draft before the merge, because storedAddress uses it to decide
  // whether an address for another transport is kept.
  const merged = mergeDraft({ ...sent, ...(catalogId !== undefined && { catalogId }) }, existing);
  const values = readServerVariables(name);
  // Values sent with the form win over the emptied ones: {KEY: ""} followed by {KEY: "new"} gives
  // "new".
  const variables = { ...takenAway(stored, merged, values), ...merged.variables };
  const draft = { ...merged, variables };
  const { enabled = true } = draft;
  // Built before anything is written, so that a refused form changes nothing.
  const entry = entryFromDraft(draft, values);
  // Variables are stored before the entry that refers to them, so the registry doesn't point to a
  // value that is still to be written.
  if (Object.keys(variables).length > 0) setServerVariables(name, variables);
  saveCustomMcpServer(name, { ...entry }, undefined, enabled);
  // The cached tools were listed by the previous address or program and don't describe the new
  // one.
  if (stored && isElsewhere) forgetTools(name);
  if (catalogId !== undefined) setMcpServerMeta(name, { catalogId });
  status.clearOverride(name);
  // Must follow the save, since it compares the grant with the address that the status now
  // resolves for this name.
  dropForeignGrant(status, name);
  return { name, enabled };
}

/**
 * Empties the stored values that only removed headers or variables of the environment referred to: a key that the person
 * takes away is gone, and the catalogue doesn't add its header again.
 */
function takenAway(stored: McpServerEntry | undefined, draft: McpServerDraft, values: Variables): Variables {
  // The draft's own variables are blanked first, so that a reference inside a variable's value
  // doesn't count as use. A name still found in the url, the arguments or elsewhere is kept.
  const used = referencedVariables(JSON.stringify({ ...draft, variables: {} }));
  const before = referencedVariables(JSON.stringify([stored?.headers, stored?.env]));
  // Say the stored headers used KEY and ID, both with values, and the draft still has ID in its
  // url: only KEY is emptied. Names without a stored value need no removal.
  const unused = before.filter((name) => Object.hasOwn(values, name) && !used.includes(name));
  return Object.fromEntries(unused.map((name) => [name, ""]));
}

/** Removes a grant that was issued for another address: it is of no use there and must never be sent to it. */
function dropForeignGrant(status: Connectors["status"], name: string): void {
  const grant = readOauthCredential(name);
  if (!grant) return;
  // A server that has become a program has no address. The empty text can't be parsed, so it
  // matches no grant and the old one is dropped.
  const { url = "" } = resolveManagedEntry(status.get(name)).entry;
  // While a variable has no value, it is unknown where the address leads.
  if (url.includes("${") || oauthCredentialMatches(grant, url)) return;
  status.setAuthState(name, { state: "needs-login", dropCredential: true });
}

/**
 * Builds what the settings form shows. Stored variables appear by name only, and the headers and
 * environment values recognised as literal secrets are masked.
 */
function editableMcpServer(
  { name, entry: stored, enabled }: CustomMcpServer,
  catalogId: string | undefined,
): EditableMcpServer {
  const {
    type: transport = "stdio",
    url,
    command,
    args,
    headers = {},
    env = {},
    cwd,
    timeout,
  } = readServerEntry(stored);
  const literalSecretHeaders = literalSecretHeaderNames(stored);
  // The transport decides which half is shown: a url for remote servers, or a command with its
  // arguments for programs.
  const isProgram = transport === "stdio";
  return {
    ...{ name, transport, enabled, literalSecretHeaders },
    storedVariables: serverVariableNames(name),
    ...(!isProgram && url !== undefined && { url }),
    ...(isProgram && command !== undefined && { command }),
    ...(isProgram && args && { args }),
    ...(Object.keys(headers).length > 0 && { headers: masked(headers, literalSecretHeaders) }),
    ...(Object.keys(env).length > 0 && { env: masked(env, literalSecretEnvNames(env)) }),
    ...(cwd !== undefined && { cwd }),
    ...(timeout !== undefined && { timeout }),
    ...(catalogId !== undefined && { catalogId }),
  };
}

/**
 * The counterpart of restored in the draft code, which recognises this exact mask and puts the
 * stored value back in its place.
 */
const masked = (record: Record<string, string>, secrets: readonly string[]) => ({
  ...record,
  ...Object.fromEntries(secrets.map((name) => [name, MCP_SECRET_PLACEHOLDER])),
});

/** Moves secrets that are written out in headers into variables. False when there are none. */
function moveSecrets({ name, entry, enabled }: CustomMcpServer): boolean {
  const headers = stringRecord(entry.headers);
  const variables: Record<string, string> = {};
  // Starting with the stored names keeps a moved secret from overwriting a variable that already
  // has a value.
  const taken = new Set(serverVariableNames(name));
  for (const header of literalSecretHeaderNames(entry)) {
    const variable = freeName(secretVariableName(name, header), taken);
    taken.add(variable);
    variables[variable] = headers[header] ?? "";
    // The header now holds a reference: with the variable KEY its text becomes ${KEY}, and the
    // secret itself is left in variables alone.
    headers[header] = `\${${variable}}`;
  }
  if (Object.keys(variables).length === 0) return false;
  // The secrets are stored before the headers are replaced. If this write throws, the registry
  // still has them written out and nothing is lost.
  setServerVariables(name, variables);
  saveCustomMcpServer(name, { ...entry, headers }, undefined, enabled);
  return true;
}

/** Two headers may differ in letter case alone, and a variable of that name may have another value. */
function freeName(wanted: string, taken: ReadonlySet<string>): string {
  let name = wanted;
  // The number is added to the wanted name and not to the last attempt: with KEY and KEY_2 taken,
  // the result is KEY_3.
  for (let count = 2; taken.has(name); count++) name = `${wanted}_${count}`;
  return name;
}
