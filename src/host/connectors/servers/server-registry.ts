/*
 * Keeps the person's own MCP servers in `mcp.json` and works out which of them are switched on.
 * Changes go through `updateMcpFile`, which holds a lock while it reads the file, applies a
 * function and writes the result; the helpers that make up those functions return changed copies.
 * The on/off state may come from an entry or from two lists, but saving a server moves it into the
 * lists. Reading is strict: content of the wrong shape raises an error, so an update can't write
 * over it.
 */
import { dirname, join, resolve } from "node:path";
import { t } from "../../../shared/language/ui-language.ts";
import { asArray, asRecord, type JsonRecord } from "../../../shared/text/json-values.ts";
import { readJsonResult, withJsonFileLock, writeJson } from "../../state/json-file.ts";
import { storeRoot, writeFailure } from "../../state/state-directory.ts";
import { mcpServerNameProblem, validateMcpServerName } from "./server-entry.ts";

/**
 * Checked when writing only; a longer file can still be read and listed.
 */
const MAX_MCP_SERVERS = 64;

/** The file with the person's own servers. Members that this program does not know are kept. */
export interface McpConfiguration {
  mcpServers?: Record<string, JsonRecord>;
  /** Switched off, even if the entry says otherwise. */
  disabledServers?: string[];
  /** Switched on, even if the entry says otherwise. */
  enabledServers?: string[];
  [further: string]: unknown;
}

export interface CustomMcpServer {
  name: string;
  /** The entry as it is stored. */
  entry: JsonRecord;
  enabled: boolean;
}

export const mcpFilePath = (root = storeRoot()) => join(resolve(root), "mcp.json");

/** The old place of the file: read as long as there is no newer one, and never written. */
const legacyMcpFilePath = (file: string) => join(dirname(file), "cli-omp", "mcp.json");

/**
 * A missing file means no servers, but a corrupt one throws and doesn't fall back to the old
 * place. Since an update writes to `file` what was read here, the first change carries the old
 * content over to the new place.
 */
export function readMcpFile(file: string): McpConfiguration {
  const stored = readJsonResult(file);
  const read = stored.status === "missing" ? readJsonResult(legacyMcpFilePath(file)) : stored;
  if (read.status === "missing") return {};
  if (read.status === "corrupt") {
    throw new Error(
      t(
        `Não foi possível ler a configuração MCP em ${file}: ${read.error}`,
        `Couldn't read the MCP configuration at ${file}: ${read.error}`,
      ),
    );
  }
  const content = parseContent(read.value);
  if (!content) throw invalidFile(file);
  return content;
}

/** Reads, changes and writes the file in one step; an error leaves it as it was. */
export function updateMcpFile(
  file: string,
  update: (configuration: McpConfiguration) => McpConfiguration,
): McpConfiguration {
  // The file is read inside the lock, so a change that another holder of the lock has just made
  // isn't overwritten. Errors from `update` and from the checks come before `writeJson`.
  return withJsonFileLock(file, () => {
    const changed = update(readMcpFile(file));
    writeMcpFile(file, changed);
    return changed;
  });
}

function writeMcpFile(file: string, content: McpConfiguration): void {
  const names = Object.keys(content.mcpServers ?? {});
  if (names.length > MAX_MCP_SERVERS) {
    throw new Error(
      t(
        `O limite de ${MAX_MCP_SERVERS} servidores MCP foi atingido.`,
        `The limit of ${MAX_MCP_SERVERS} MCP servers has been reached.`,
      ),
    );
  }
  if (names.some(mcpServerNameProblem)) throw invalidFile(file);
  if (!writeJson(file, content)) {
    throw writeFailure(
      t(
        `Não foi possível gravar a configuração MCP em ${file}.`,
        `Couldn't write the MCP configuration at ${file}.`,
      ),
    );
  }
}

function isMcpServerDisabled(configuration: McpConfiguration, name: string): boolean {
  // `disabledServers` wins over everything. After that, an entry with `enabled: false` is off
  // unless `enabledServers` has its name; an entry without the member is on.
  if (configuration.disabledServers?.includes(name)) return true;
  return storedEntry(configuration, name)?.enabled === false && !configuration.enabledServers?.includes(name);
}

export function listCustomMcpServers(root?: string): CustomMcpServer[] {
  const configuration = readMcpFile(mcpFilePath(root));
  return Object.entries(configuration.mcpServers ?? {})
    .map(([name, entry]) => ({ name, entry, enabled: !isMcpServerDisabled(configuration, name) }))
    .sort((one, other) => one.name.localeCompare(other.name));
}

/**
 * Adds the server or replaces its whole entry; nothing of an earlier one is merged in. Without the
 * argument `enabled` the entry's own flag decides, and a missing flag means on.
 */
export function saveCustomMcpServer(
  name: string,
  entry: Readonly<JsonRecord>,
  root?: string,
  enabled = entry.enabled !== false,
): McpConfiguration {
  const problem = validateMcpServerName(name);
  if (problem !== undefined) throw new Error(problem);
  return updateMcpFile(mcpFilePath(root), (configuration) =>
    withEnabledState(withEntry(configuration, name, entry), name, enabled),
  );
}

/**
 * Writing the same entry back isn't idle: `withEntry` strips its `enabled`. Otherwise a stored
 * `enabled: false` would keep the server off after its name has left the lists.
 */
export function setCustomMcpServerEnabled(name: string, enabled: boolean, root?: string): McpConfiguration {
  return updateMcpFile(mcpFilePath(root), (configuration) =>
    withEnabledState(withEntry(configuration, name, knownEntry(configuration, name)), name, enabled),
  );
}

export function deleteCustomMcpServer(name: string, root?: string): McpConfiguration {
  return updateMcpFile(mcpFilePath(root), (configuration) => {
    // Called for its error: an unknown name must not pass as deleted.
    knownEntry(configuration, name);
    const { [name]: _, ...others } = configuration.mcpServers ?? {};
    return withoutListEntries({ ...configuration, mcpServers: others }, name);
  });
}

export const mcpServerMissing = (name: string) =>
  new Error(t(`O servidor MCP "${name}" não existe.`, `The MCP server "${name}" doesn't exist.`));

function parseContent(value: unknown): McpConfiguration | null {
  const content = asRecord(value);
  if (!content) return null;
  const { mcpServers, disabledServers, enabledServers } = content;
  const servers = asRecord(mcpServers);
  // One entry that isn't a record makes the whole file invalid; a missing `mcpServers` is fine.
  const hasServers = mcpServers === undefined || (servers && Object.values(servers).every(asRecord));
  if (!hasServers || ![disabledServers, enabledServers].every(isNameList)) return null;
  return { ...content } as McpConfiguration;
}

const isNameList = (value: unknown) =>
  value === undefined || (asArray(value)?.every((item) => typeof item === "string") ?? false);

/**
 * Looks at own members only, so that a name such as `constructor` doesn't find something
 * inherited.
 */
function storedEntry({ mcpServers }: McpConfiguration, name: string): JsonRecord | undefined {
  return mcpServers && Object.hasOwn(mcpServers, name) ? mcpServers[name] : undefined;
}

function knownEntry(configuration: McpConfiguration, name: string): JsonRecord {
  const entry = storedEntry(configuration, name);
  if (!entry) throw mcpServerMissing(name);
  return entry;
}

/** Stores an entry; whether it is switched on is stored only in the lists. */
function withEntry(
  configuration: McpConfiguration,
  name: string,
  { enabled: _, ...entry }: Readonly<JsonRecord>,
): McpConfiguration {
  return { ...configuration, mcpServers: { ...configuration.mcpServers, [name]: entry } };
}

function withEnabledState(configuration: McpConfiguration, name: string, enabled: boolean): McpConfiguration {
  // The name first leaves both lists, so it can't end up in one twice or in both. Switching on
  // adds nothing to `enabledServers`, as on is the default.
  const changed = withoutListEntries(configuration, name);
  return enabled
    ? changed
    : { ...changed, disabledServers: [...(changed.disabledServers ?? []), name].sort() };
}

function withoutListEntries(configuration: McpConfiguration, name: string): McpConfiguration {
  const changed = { ...configuration };
  // An emptied list is removed from the copy, not stored as `[]`. `filter` makes new arrays, so
  // the caller's configuration stays as it was.
  for (const list of ["disabledServers", "enabledServers"] as const) {
    const kept = changed[list]?.filter((listed) => listed !== name) ?? [];
    if (kept.length > 0) changed[list] = kept;
    else delete changed[list];
  }
  return changed;
}

const invalidFile = (file: string) =>
  new Error(t(`Configuração MCP inválida em ${file}.`, `Invalid MCP configuration at ${file}.`));
