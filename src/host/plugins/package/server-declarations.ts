/*
 * Gathers the connectors that a plugin declares and collects problems as texts beside the usable
 * entries. `readServerDeclarations` gets the documents from `serverSources`, `parseMcpServers`
 * splits each into named members, and `parseServerEntry` checks one member and builds a new entry
 * from the fields it knows. A faulty file or server therefore costs only itself, and unknown
 * fields don't get through. The first declaration of a name wins.
 */
import {
  entryTransport,
  type McpServerEntry,
  type ServerTransport,
} from "../../../shared/connectors/server-entry.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { asArray, asRecord, asString, type JsonRecord } from "../../../shared/text/json-values.ts";
import { mcpServerNameProblem } from "../../connectors/servers/server-entry.ts";
import { readBoundedJsonFile } from "../registry/bounded-json.ts";
import { containedPath, isFile } from "./contained-path.ts";
import { MAX_MANIFEST_BYTES, type PluginManifest, pathList } from "./manifest.ts";
import { boundedString, isPlain } from "./untrusted-text.ts";

const SERVER_FILE = ".mcp.json";
/**
 * Limits the members taken from one document and also the merged result.
 */
const MAX_SERVERS = 64;
const MAX_LIST_ENTRIES = 64;
const MAX_SERVER_NAME_LENGTH = 100;
const MAX_KEY_LENGTH = 200;
/**
 * `satisfies` lets the compiler check the names, while the wider type allows `includes` to be
 * asked about any text.
 */
const TRANSPORTS: readonly string[] = ["stdio", "http", "sse"] satisfies ServerTransport[];

export interface ServerProblem {
  /** "" when a whole file is at fault. */
  server: string;
  error: string;
}

interface DeclaredServers {
  servers: Map<string, McpServerEntry>;
  errors: ServerProblem[];
}

/** The connectors that a plugin declares in its manifest, in files that it names, or in the usual file. */
export function readServerDeclarations(root: string, manifest: PluginManifest | null): DeclaredServers {
  const servers = new Map<string, McpServerEntry>();
  const errors: ServerProblem[] = [];
  // `serverSources` finishes before the loop starts, so problems with files stand in `errors`
  // ahead of those with single servers.
  for (const source of serverSources(root, manifest, errors)) {
    const declared = parseMcpServers(source);
    for (const [name, entry] of declared.servers) {
      // The check for a duplicate comes before the one for the limit, so a repeated name is
      // reported even when the map is full. A new name then ends only this document's loop; its
      // errors are still added below.
      if (servers.has(name)) {
        errors.push({
          server: name,
          error: t("Servidor declarado duas vezes.", "Server declared twice."),
        });
      } else if (servers.size >= MAX_SERVERS) break;
      else servers.set(name, entry);
    }
    errors.push(...declared.errors);
  }
  return { servers, errors };
}

/** The documents in which servers are declared. */
function serverSources(root: string, manifest: PluginManifest | null, errors: ServerProblem[]): unknown[] {
  const declared = manifest?.mcpServers;
  // Servers written into the manifest itself are the only source; `.mcp.json` is not looked at
  // then.
  if (asRecord(declared)) return [declared];
  const fail = (error: string) => void errors.push({ server: "", error });
  const files: string[] = [];
  // The usual file counts only if the manifest is missing or doesn't mention servers. An empty
  // list in `mcpServers` therefore means no servers, even beside a `.mcp.json`.
  if (declared === undefined) {
    const usual = containedPath(root, SERVER_FILE);
    if (usual && isFile(usual)) files.push(usual);
  }
  // Runs zero times when nothing is declared. A path that is listed twice is also read twice, and
  // its servers are then reported as duplicates.
  for (const path of pathList(declared)) {
    const file = containedPath(root, path);
    if (file && isFile(file)) files.push(file);
    else fail(t(`Arquivo de servidores não encontrado: ${path}`, `Server file not found: ${path}`));
  }
  return files.flatMap((file) => {
    const read = readBoundedJsonFile(file, MAX_MANIFEST_BYTES);
    if (read && "value" in read) return [read.value];
    fail(read?.error ?? t("Arquivo ilegível.", "Unreadable file."));
    return [];
  });
}

function parseMcpServers(value: unknown): DeclaredServers {
  const document = asRecord(value);
  const servers = new Map<string, McpServerEntry>();
  if (!document) {
    const error = t("O arquivo .mcp.json não é um objeto JSON.", "The .mcp.json file is not a JSON object.");
    return { servers, errors: [{ server: "", error }] };
  }
  const errors: ServerProblem[] = [];
  // Both forms are accepted: servers under `mcpServers`, or directly at the top as in `{ "db": {
  // "command": "db" } }`. Servers taken from the manifest arrive in the second form.
  const members = Object.entries(asRecord(document.mcpServers) ?? document).slice(0, MAX_SERVERS);
  for (const [name, member] of members) {
    if (!isPlain(name, MAX_SERVER_NAME_LENGTH)) {
      errors.push({
        server: name.slice(0, MAX_SERVER_NAME_LENGTH),
        error: t("Nome de servidor inválido.", "Invalid server name."),
      });
      continue;
    }
    const entry = parseServerEntry(name, member);
    if (typeof entry === "string") errors.push({ server: name, error: entry });
    else servers.set(name, entry);
  }
  return { servers, errors };
}

/** The entry, or the reason why it is invalid. */
export function parseServerEntry(server: string, value: unknown): McpServerEntry | string {
  const record = asRecord(value);
  if (!record) return t("A entrada do servidor não é um objeto.", "The server entry is not an object.");
  const type = asString(record.type);
  // A missing type is not an error, since the transport is then derived from whether there is a
  // URL.
  if (type !== null && !TRANSPORTS.includes(type)) {
    return t(`Transporte não suportado: ${type}.`, `Unsupported transport: ${type}.`);
  }
  const args = asArray(record.args);
  // Looks at no more than 65 items, however long the list is. The 64 that are kept are among them,
  // which is what makes the cast to `string[]` below hold.
  if (args && !args.slice(0, MAX_LIST_ENTRIES + 1).every(isArgument)) {
    return t("Os argumentos do servidor são inválidos.", "The server arguments are invalid.");
  }
  // Three outcomes: `undefined` when nothing is declared, null when the value is invalid,
  // otherwise the map. `env: null` is thus refused, not ignored.
  const env = record.env === undefined ? undefined : stringMap(record.env);
  if (env === null) {
    return t("As variáveis de ambiente do servidor são inválidas.", "The server environment is invalid.");
  }
  const headers = record.headers === undefined ? undefined : stringMap(record.headers);
  if (headers === null) {
    return t("Os cabeçalhos do servidor são inválidos.", "The server headers are invalid.");
  }
  const stands = places(record);
  const entry: McpServerEntry = {
    type: entryTransport({ type, url: stands.url }),
    ...stands,
    ...(args && { args: args.slice(0, MAX_LIST_ENTRIES) as string[] }),
    ...(env && { env }),
    ...(headers && { headers }),
    ...timeoutOf(record.timeout),
  };
  // Checked last, because the transport worked out above decides whether a command or a URL is
  // required.
  return problemOf(server, entry) ?? entry;
}

const isArgument = (value: unknown) => typeof value === "string" && isPlain(value);

function places(record: JsonRecord): Pick<McpServerEntry, "command" | "url" | "cwd"> {
  // `map` also passes the index, so `boundedString` has to keep to one parameter; an optional
  // maximum would receive 0, 1 and 2. Unusable values are left out, so `command: 7` ends as a
  // missing command.
  const [command, url, cwd] = [record.command, record.url, record.cwd].map(boundedString);
  return { ...(command && { command }), ...(url && { url }), ...(cwd && { cwd }) };
}

function timeoutOf(value: unknown): Pick<McpServerEntry, "timeout"> {
  // An unusable timeout is dropped without an error; 1500.7 becomes 1500.
  return typeof value === "number" && Number.isFinite(value) && value > 0
    ? { timeout: Math.floor(value) }
    : {};
}

/** Null when a value is not a text. */
function stringMap(value: unknown): Record<string, string> | null {
  const record = asRecord(value);
  if (!record) return null;
  const members = Object.entries(record).slice(0, MAX_LIST_ENTRIES);
  // One bad member refuses the whole map, so that a server doesn't start with part of its
  // settings. The empty name needs its own check because `isPlain` accepts an empty text.
  const areTexts = members.every(
    ([name, text]) =>
      name !== "" && isPlain(name, MAX_KEY_LENGTH) && typeof text === "string" && isPlain(text),
  );
  return areTexts ? (Object.fromEntries(members) as Record<string, string>) : null;
}

/**
 * Returns the first problem only. A URL may also begin with `${`, because its scheme isn't known
 * until the reference is filled in.
 */
function problemOf(server: string, entry: McpServerEntry): string | undefined {
  const { type, command, url, cwd, args = [], env = {} } = entry;
  if (type === "stdio") {
    if (!command) return t("Um servidor stdio precisa de um comando.", "A stdio server needs a command.");
  } else if (!url) {
    return t("Um servidor remoto precisa de uma URL.", "A remote server needs a URL.");
  } else if (!/^(?:https?:\/\/|\$\{)/i.test(url)) {
    return t("A URL do servidor precisa ser http(s).", "The server URL must be http(s).");
  }
  // Looks at the first character of each whole text: "!b" is refused, "a!b" is not. Absent fields
  // are skipped by `?.`.
  if ([command, url, cwd, ...args, ...Object.values(env)].some((text) => text?.startsWith("!"))) {
    return t(
      'Valores que começam com "!" seriam executados pelo harness e são recusados.',
      'Values starting with "!" would be executed by the harness and are refused.',
    );
  }
  if (mcpServerNameProblem(server)) {
    return t(
      "O nome do servidor contém caracteres inválidos.",
      "The server name contains invalid characters.",
    );
  }
  return undefined;
}
