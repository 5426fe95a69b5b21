/*
 * Keeps the variables of servers and plugins, and the OAuth grants of servers, in one JSON file.
 * Plain readers treat an unusable file as empty, while writers throw for it, so that an update
 * can't replace it with nothing. Changes are made under the file's lock: the file is read and
 * parsed, a new value is built from it without altering the old one, and the whole is written
 * back. Names are looked up as own properties, so a server called "toString" doesn't find an
 * inherited member. Records left empty are removed from the file.
 */
import { join } from "node:path";
import { t } from "../../../shared/language/ui-language.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asNumber, asRecord, asString, type JsonRecord } from "../../../shared/text/json-values.ts";
import { log } from "../../diagnostics/log.ts";
import { FORBIDDEN_JSON_KEYS, readJsonResult, withJsonFileLock, writeJson } from "../../state/json-file.ts";
import { storeRoot, writeFailure } from "../../state/state-directory.ts";
import { VARIABLE_NAME } from "./variables.ts";

/**
 * A file with another number here is refused as a whole by parseFile, so raising it makes existing
 * files unreadable unless they are converted.
 */
const MCP_CREDENTIALS_VERSION = 1;
/**
 * Applies to a single value: longer ones are refused when variables are set and skipped when the
 * file is read.
 */
const MAX_SECRET_LENGTH = 16_384;
/** Limit for one server or plugin. */
const MAX_VARIABLES = 64;
/** Limit for servers and plugins together. */
const MAX_ENTRIES = 256;

export type Variables = Record<string, string>;

/** What an authorization server has granted for one connector. */
export interface McpOauthCredential {
  /** The grant holds for this address's origin alone. */
  serverUrl: string;
  tokenEndpoint: string;
  clientId: string;
  accessToken: string;
  authorizationEndpoint?: string;
  registrationEndpoint?: string;
  clientSecret?: string;
  refreshToken?: string;
  /** In milliseconds since 1970. */
  expiresAt?: number;
  scope?: string;
  resource?: string;
  redirectUri?: string;
  redirectPort?: number;
}

/**
 * Both parts are optional and independent: setting variables keeps the grant, and replacing the
 * grant keeps the variables.
 */
interface McpServerCredentials {
  variables?: Variables;
  oauth?: McpOauthCredential;
}

export interface McpCredentialsFile {
  version: typeof MCP_CREDENTIALS_VERSION;
  servers: Record<string, McpServerCredentials>;
  /**
   * Plugins hold variables only; a grant is stored under a server's name.
   */
  plugins: Record<string, { variables: Variables }>;
}

const credentialsFile = (root: string) => join(root, "mcp-credentials.json");

/**
 * Names become keys of plain objects, so reserved keys are refused even if they fit the pattern.
 */
const isVariableName = (name: string) => VARIABLE_NAME.test(name) && !FORBIDDEN_JSON_KEYS.includes(name);

/** The stored credentials, for reading only; a file that can't be used counts as empty. */
export function readMcpCredentials(root = storeRoot()): McpCredentialsFile {
  try {
    return readMcpCredentialsResult(root).value;
  } catch (error) {
    log("mcp", errorMessage(error));
    return emptyFile();
  }
}

/** The stored credentials, to be changed: throws for a file that can't be used, so that it is never written over. */
export function readMcpCredentialsResult(root: string): {
  value: McpCredentialsFile;
  version: string | null;
} {
  const read = readJsonResult(credentialsFile(root));
  // A missing file is the normal state before the first save and therefore no error. Its version
  // is null, since there is nothing to compare with.
  if (read.status === "missing") return { value: emptyFile(), version: null };
  if (read.status === "corrupt") {
    throw new Error(
      t(
        `Não foi possível ler as credenciais dos conectores: ${read.error}`,
        `Couldn't read the connector credentials: ${read.error}`,
      ),
    );
  }
  // Valid JSON may still have the wrong format; that case ends in the second error and is not
  // treated as empty.
  const value = parseFile(read.value);
  if (value) return { value, version: read.version };
  throw new Error(
    t(
      "O arquivo de credenciais dos conectores contém dados inválidos.",
      "The connector credentials file contains invalid data.",
    ),
  );
}

/**
 * The basis of the setters and clearers below. The callback gets the parsed file and returns the
 * complete new one; if it throws, nothing is written.
 */
export function updateMcpCredentials(
  update: (current: McpCredentialsFile) => McpCredentialsFile,
  root = storeRoot(),
): void {
  const file = credentialsFile(root);
  // Reading and writing share one lock. If the reading were done outside it, two updates could
  // start from the same state and the later one would undo the earlier.
  withJsonFileLock(file, () => {
    if (writeJson(file, update(readMcpCredentialsResult(root).value))) return;
    throw writeFailure(
      t("Não foi possível salvar as credenciais dos conectores.", "Couldn't save the connector credentials."),
    );
  });
}

/** The stored variables with the new values; an empty value removes a variable. */
function mergeVariables(current: Readonly<Variables>, values: Readonly<Variables>): Variables {
  // Works on a copy, so an invalid name or value partway through throws without leaving the
  // current record half changed.
  const merged = { ...current };
  for (const [name, value] of Object.entries(values)) {
    if (!isVariableName(name)) {
      throw new Error(t(`Nome de variável inválido: ${name}`, `Invalid variable name: ${name}`));
    }
    if (value.length > MAX_SECRET_LENGTH) {
      throw new Error(
        t(`O valor de ${name} excede o limite seguro.`, `The value of ${name} exceeds the safe limit.`),
      );
    }
    if (value === "") delete merged[name];
    else merged[name] = value;
  }
  // Counted after removals: with 64 stored, removing one and adding another in the same call is
  // fine, while adding one alone makes 65 and throws.
  if (Object.keys(merged).length > MAX_VARIABLES) {
    throw new Error(t("Variáveis demais para um conector.", "Too many variables for one connector."));
  }
  return merged;
}

/**
 * The result is a new object, so a caller may change it without touching the parsed record. An
 * unknown server gives an empty one.
 */
export const readServerVariables = (name: string, root?: string): Variables => ({
  ...serverCredentials(readMcpCredentials(root), name).variables,
});

/**
 * Values are merged, not replaced: names that are not passed keep their value, and the server's
 * grant is carried over.
 */
export function setServerVariables(name: string, values: Readonly<Variables>, root?: string): void {
  updateMcpCredentials((current) => {
    const stored = serverCredentials(current, name);
    return withServer(current, name, {
      ...stored,
      variables: mergeVariables(stored.variables ?? {}, values),
    });
  }, root);
}

/**
 * Names without their values, sorted so that the order doesn't depend on when they were stored.
 */
export const serverVariableNames = (name: string, root?: string) =>
  Object.keys(readServerVariables(name, root)).sort();

/** Forgets the server's variables and its grant. */
export const clearServerCredentials = (name: string, root?: string) =>
  updateMcpCredentials((current) => withServer(current, name, {}), root);

/** The stored grant, even if it was issued for another address. */
export const readOauthCredential = (name: string, root?: string) =>
  serverCredentials(readMcpCredentials(root), name).oauth;

/** Whether the grant may be shown to this address. */
export function oauthCredentialMatches(credential: McpOauthCredential, serverUrl: string): boolean {
  const { serverUrl: granted } = credential;
  // An address that can't be parsed matches nothing, not even an identical text.
  if (!URL.canParse(granted) || !URL.canParse(serverUrl)) return false;
  // The origin is scheme, host and port. Another path on the same host matches, another port
  // doesn't, and https with an explicit 443 equals https without a port.
  return new URL(granted).origin === new URL(serverUrl).origin;
}

/**
 * Returns a grant only for the origin it was issued for. Without an address the file isn't read at
 * all.
 */
export function oauthCredentialFor(
  name: string,
  serverUrl: string | undefined,
  root?: string,
): McpOauthCredential | undefined {
  const credential = serverUrl ? readOauthCredential(name, root) : undefined;
  return credential && oauthCredentialMatches(credential, serverUrl ?? "") ? credential : undefined;
}

/**
 * Passing undefined removes the grant. The variables stay in both cases.
 */
export function setOauthCredential(
  name: string,
  credential: McpOauthCredential | undefined,
  root?: string,
): void {
  updateMcpCredentials((current) => {
    const { oauth: _, ...kept } = serverCredentials(current, name);
    return withServer(current, name, { ...kept, ...(credential && { oauth: credential }) });
  }, root);
}

/** Replaces the grant. Answers false when it was renewed or removed meanwhile. */
export function replaceOauthCredentialIfCurrent(
  name: string,
  expectedAccessToken: string,
  credential: McpOauthCredential,
  root = storeRoot(),
): boolean {
  const file = credentialsFile(root);
  // Takes the lock itself instead of using updateMcpCredentials, because it has to be able to stop
  // without writing and report that.
  return withJsonFileLock(file, () => {
    const { value, version } = readMcpCredentialsResult(root);
    const stored = serverCredentials(value, name);
    // The access token serves as the mark of the grant that the caller started from. If another
    // renewal has stored a new token, or the grant was removed, it differs and the newer state is
    // kept.
    if (stored.oauth?.accessToken !== expectedAccessToken) return false;
    // The version read above goes along with the write. The result of the write is returned, so
    // false can also mean that it didn't succeed.
    return writeJson(file, withServer(value, name, { ...stored, oauth: credential }), version);
  });
}

/**
 * Spreading undefined gives an empty object, so a plugin without stored values needs no special
 * case.
 */
export const readPluginVariables = (pluginId: string, root?: string): Variables => ({
  ...pluginCredentials(readMcpCredentials(root), pluginId),
});

/**
 * Follows the same merge rules as for servers: an empty value removes, and a breach of a limit
 * throws before anything is written.
 */
export function setPluginVariables(pluginId: string, values: Readonly<Variables>, root?: string): void {
  updateMcpCredentials(
    (current) =>
      withPlugin(current, pluginId, mergeVariables(pluginCredentials(current, pluginId) ?? {}, values)),
    root,
  );
}

export const pluginVariableNames = (pluginId: string, root?: string) =>
  Object.keys(readPluginVariables(pluginId, root)).sort();

/**
 * An empty record makes withPlugin leave the plugin out of the file.
 */
export const clearPluginVariables = (pluginId: string, root?: string) =>
  updateMcpCredentials((current) => withPlugin(current, pluginId, {}), root);

/**
 * Makes new objects on each call, because parseFile fills the result in place and a shared one
 * would carry entries over.
 */
const emptyFile = (): McpCredentialsFile => ({ version: MCP_CREDENTIALS_VERSION, servers: {}, plugins: {} });

/** The stored credentials of one server, or an empty record. */
export const serverCredentials = ({ servers }: McpCredentialsFile, name: string): McpServerCredentials =>
  (Object.hasOwn(servers, name) && servers[name]) || {};

const pluginCredentials = ({ plugins }: McpCredentialsFile, id: string): Variables | undefined =>
  Object.hasOwn(plugins, id) ? plugins[id]?.variables : undefined;

/** The file with this server's credentials; a server without any gets no entry. */
function withServer(
  file: McpCredentialsFile,
  name: string,
  { variables = {}, oauth }: McpServerCredentials,
): McpCredentialsFile {
  // Takes the old entry out first, so that it is gone if nothing is put back. With no variables
  // and no grant, the result holds the others alone.
  const { [name]: _, ...others } = file.servers;
  const kept = {
    ...(Object.keys(variables).length > 0 && { variables }),
    ...(oauth && { oauth }),
  };
  return { ...file, servers: Object.keys(kept).length > 0 ? { ...others, [name]: kept } : others };
}

/**
 * The same rule as for servers: a plugin whose last variable was removed loses its entry.
 */
function withPlugin(file: McpCredentialsFile, id: string, variables: Variables): McpCredentialsFile {
  const { [id]: _, ...others } = file.plugins;
  return {
    ...file,
    plugins: Object.keys(variables).length > 0 ? { ...others, [id]: { variables } } : others,
  };
}

/** The usable parts of the file, or null when it has another format. */
function parseFile(value: unknown): McpCredentialsFile | null {
  const file = asRecord(value);
  // A missing or different version makes the whole file unusable. Below this point, faulty parts
  // are skipped one by one instead.
  if (file?.version !== MCP_CREDENTIALS_VERSION) return null;
  const parsed = emptyFile();
  // Servers and plugins draw on the same number, servers first: 250 usable servers leave room for
  // 6 plugins. Entries with nothing usable take up no room.
  let room = MAX_ENTRIES;
  for (const [name, stored] of Object.entries(asRecord(file.servers) ?? {})) {
    const entry = asRecord(stored);
    const variables = parseVariables(entry?.variables);
    const oauth = parseCredential(asRecord(entry?.oauth));
    if (room === 0 || (!variables && !oauth)) continue;
    room -= 1;
    parsed.servers[name] = { ...(variables && { variables }), ...(oauth && { oauth }) };
  }
  for (const [id, stored] of Object.entries(asRecord(file.plugins) ?? {})) {
    const variables = parseVariables(asRecord(stored)?.variables);
    if (room === 0 || !variables) continue;
    room -= 1;
    parsed.plugins[id] = { variables };
  }
  return parsed;
}

/**
 * Skips unusable pairs and keeps the first 64 of the rest. Undefined instead of an empty record
 * lets the caller see that nothing is left. An update writes back the parsed value, so what is
 * skipped here is no longer in the file afterwards.
 */
function parseVariables(value: unknown): Variables | undefined {
  const usable = Object.entries(asRecord(value) ?? {}).filter(
    (pair): pair is [string, string] => isVariableName(pair[0]) && secret(pair[1]) !== undefined,
  );
  return usable.length > 0 ? Object.fromEntries(usable.slice(0, MAX_VARIABLES)) : undefined;
}

function parseCredential(stored: JsonRecord | null): McpOauthCredential | undefined {
  if (!stored) return undefined;
  const serverUrl = asString(stored.serverUrl);
  const tokenEndpoint = asString(stored.tokenEndpoint);
  const clientId = secret(stored.clientId);
  const accessToken = secret(stored.accessToken);
  // A grant is unusable without these four, and an empty text counts as missing. The other fields
  // are optional and are dropped singly when they don't fit.
  if (!serverUrl || !tokenEndpoint || !clientId || !accessToken) return undefined;
  const credential: McpOauthCredential = { serverUrl, tokenEndpoint, clientId, accessToken };
  for (const field of [
    "authorizationEndpoint",
    "registrationEndpoint",
    "scope",
    "resource",
    "redirectUri",
  ] as const) {
    const text = asString(stored[field]);
    if (text !== null) credential[field] = text;
  }
  for (const field of ["clientSecret", "refreshToken"] as const) {
    const text = secret(stored[field]);
    if (text !== undefined) credential[field] = text;
  }
  const expiresAt = asNumber(stored.expiresAt);
  // Zero and negative times are left out, so the grant then reads as one without a known expiry.
  if (expiresAt !== null && expiresAt > 0) credential.expiresAt = expiresAt;
  const port = asNumber(stored.redirectPort);
  // Accepts whole port numbers from 1 to 65535; 0, 65536 and 80.5 are ignored without rejecting
  // the grant.
  if (port !== null && Number.isInteger(port) && port >= 1 && port <= 65_535) credential.redirectPort = port;
  return credential;
}

/**
 * A text over the limit is refused and not shortened, since a cut secret would be a wrong one. An
 * empty text passes here; callers that need content check for it themselves.
 */
function secret(value: unknown): string | undefined {
  const text = asString(value);
  return text !== null && text.length <= MAX_SECRET_LENGTH ? text : undefined;
}
