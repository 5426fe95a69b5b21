/*
 * Reads, checks and writes plugins.json, the record of installed plugins, marketplaces and the
 * person's decisions. Reading goes from the raw JSON through one parser for each kind of entry,
 * which drops what is invalid, and then adapts paths to the present state folder. A file that
 * can't be understood as a whole raises an error instead of counting as empty. Changes go through
 * `updatePluginRegistry`, which reads, alters, checks the limits and writes while holding one
 * lock.
 */
import { t } from "../../../shared/language/ui-language.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asRecord, asString, type JsonRecord, str } from "../../../shared/text/json-values.ts";
import { log } from "../../diagnostics/log.ts";
import { readJsonResult, withJsonFileLock, writeJson } from "../../state/json-file.ts";
import { movedWithState, storeRoot, writeFailure } from "../../state/state-directory.ts";
import { pluginsFile } from "./plugin-folders.ts";
import { parsePluginId, validConfigKey, validMarketplaceName, validPluginVersion } from "./plugin-names.ts";

/**
 * A file with any other version is refused, not converted, so an update can't overwrite it.
 */
const REGISTRY_VERSION = 1;
export const MAX_PLUGINS = 64;
const MAX_MARKETPLACES = 16;
const MAX_CONFIG_ENTRIES = 64;
export const MAX_CONFIG_VALUE_LENGTH = 16_384;
const MAX_SERVERS = 64;
const MAX_SERVER_NAME_LENGTH = 100;
export const MAX_PATH_LENGTH = 4096;
export const MAX_SOURCE_LENGTH = 2048;
const MAX_DATE_LENGTH = 64;
/**
 * Lowercase hexadecimal only. `mcpEntryHash` writes 32 digits, which lies within the range.
 */
const ENTRY_HASH = /^[0-9a-f]{8,128}$/;

export interface MarketplaceRegistryEntry {
  /** As the person gave it: "owner/repo", an https address or a local path. */
  source: string;
  installLocation: string;
  lastUpdated: string;
}

/** The person's decision about one server of a plugin, with the digest of the entry that it was about. */
export interface PluginServerDecision {
  enabled: boolean;
  entryHash: string;
}

export interface PluginRegistryEntry {
  name: string;
  marketplace: string;
  /**
   * For an adopted plugin this points into the other program's folder, otherwise to a copy below
   * the state folder.
   */
  installPath: string;
  version: string;
  installedAt: string;
  lastUpdated: string;
  enabled: boolean;
  /** The files belong to another program on this machine. */
  adopted?: true;
  config?: Record<string, string>;
  servers?: Record<string, PluginServerDecision>;
}

/** The content of plugins.json. Plugins have ids of the form "name@marketplace". */
export interface PluginRegistry {
  version: typeof REGISTRY_VERSION;
  marketplaces: Record<string, MarketplaceRegistryEntry>;
  plugins: Record<string, PluginRegistryEntry>;
}

/**
 * Throws when the file can't be read, with its name, since only the person can repair it. Damaged entries are left
 * out.
 */
export function readPluginRegistry(root = storeRoot()): PluginRegistry {
  const file = pluginsFile(root);
  const read = readJsonResult(file);
  // Only a missing file counts as an empty registry. If an unreadable one did too, the next update
  // would replace the person's entries with nothing.
  if (read.status === "missing") return { version: REGISTRY_VERSION, marketplaces: {}, plugins: {} };
  const registry = read.status === "ok" ? parsePluginRegistry(asRecord(read.value), root) : null;
  if (registry) return registry;
  const problem =
    read.status === "corrupt"
      ? t(
          `Não foi possível ler o registro de plugins: ${read.error}`,
          `Couldn't read the plugin registry: ${read.error}`,
        )
      : t("O arquivo de plugins contém dados inválidos.", "The plugin registry file contains invalid data.");
  throw new Error(`${problem} (${file})`);
}

/** Null instead of an error, for callers that can work without plugins. */
export function readPluginRegistryQuietly(root = storeRoot()): PluginRegistry | null {
  // The reason goes to the log, since the caller can't tell null from any other cause.
  try {
    return readPluginRegistry(root);
  } catch (error) {
    log("plugins", "could not read the plugin registry:", errorMessage(error));
    return null;
  }
}

/**
 * Changes the registry under its lock. `change` gets the present content and answers false when nothing has to be
 * written.
 */
export function updatePluginRegistry(
  root: string,
  change: (registry: PluginRegistry) => unknown,
): PluginRegistry {
  const file = pluginsFile(root);
  return withJsonFileLock(file, () => {
    // Read inside the lock: content read earlier could lack a change that another holder of the
    // lock has just written.
    const registry = readPluginRegistry(root);
    // Only the value false skips the write. A callback that returns nothing gets its changes
    // stored.
    if (change(registry) === false) return registry;
    // Must come before the write. Reading keeps only the first 64 plugins and 16 marketplaces, so
    // anything beyond would be stored and then silently disappear.
    assertRoom(registry);
    if (writeJson(file, registry)) return registry;
    throw writeFailure(
      t("Não foi possível gravar o registro de plugins.", "Couldn't write the plugin registry."),
    );
  });
}

/** The installed plugins in their fixed order. */
export function sortedPluginEntries(registry: PluginRegistry): [id: string, PluginRegistryEntry][] {
  // The name decides only when the marketplaces are equal, since `compareUnits` then gives 0.
  // "b@alpha" therefore comes before "a@beta".
  return Object.entries(registry.plugins).sort(
    ([, a], [, b]) => compareUnits(a.marketplace, b.marketplace) || compareUnits(a.name, b.name),
  );
}

/** By UTF-16 code units, whatever the language. */
export const compareUnits = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0);

function assertRoom({ plugins, marketplaces }: PluginRegistry): void {
  if (Object.keys(plugins).length > MAX_PLUGINS) {
    throw new Error(
      t(
        `No máximo ${MAX_PLUGINS} plugins podem ser instalados.`,
        `At most ${MAX_PLUGINS} plugins can be installed.`,
      ),
    );
  }
  if (Object.keys(marketplaces).length > MAX_MARKETPLACES) {
    throw new Error(
      t(
        `No máximo ${MAX_MARKETPLACES} marketplaces podem ser registrados.`,
        `At most ${MAX_MARKETPLACES} marketplaces can be registered.`,
      ),
    );
  }
}

function parsePluginRegistry(value: JsonRecord | null, root: string): PluginRegistry | null {
  // Also refuses a value that is no object, and the text "1", as the comparison is strict.
  if (value?.version !== REGISTRY_VERSION) return null;
  const marketplaces = readMap(value.marketplaces, MAX_MARKETPLACES, parseMarketplaceEntry);
  const plugins = readMap(value.plugins, MAX_PLUGINS, parsePluginEntry);
  for (const entry of Object.values(marketplaces)) {
    entry.installLocation = movedWithState(entry.installLocation, "plugins/marketplaces", root);
  }
  for (const entry of Object.values(plugins)) {
    // Installed copies move together with the state folder, so their stored paths are adapted to
    // `root`. An adopted plugin lies elsewhere, and its path must stay as it is.
    if (!entry.adopted) entry.installPath = movedWithState(entry.installPath, "plugins/cache", root);
  }
  return { version: REGISTRY_VERSION, marketplaces, plugins };
}

/** The valid entries in the order of the file, up to the limit. */
function readMap<T>(
  value: unknown,
  maximum: number,
  read: (key: string, value: unknown) => T | null,
): Record<string, T> {
  const entries = Object.entries(asRecord(value) ?? {}).flatMap(([key, member]): [string, T][] => {
    const entry = read(key, member);
    // Only null drops an entry. An empty text is a valid setting and has to survive.
    return entry === null ? [] : [[key, entry]];
  });
  // The limit applies after the damaged entries are gone, so they take no place from valid ones.
  return Object.fromEntries(entries.slice(0, maximum));
}

function parseMarketplaceEntry(name: string, value: unknown): MarketplaceRegistryEntry | null {
  const record = asRecord(value);
  const source = limitedString(record?.source, MAX_SOURCE_LENGTH);
  const installLocation = limitedString(record?.installLocation, MAX_PATH_LENGTH);
  // A source or path that is missing or too long has become empty by now and drops the entry. An
  // unusable date is merely left empty.
  if (!validMarketplaceName(name) || !source || !installLocation) return null;
  return { source, installLocation, lastUpdated: limitedString(record?.lastUpdated, MAX_DATE_LENGTH) };
}

function parsePluginEntry(id: string, value: unknown): PluginRegistryEntry | null {
  const record = asRecord(value);
  // Name and marketplace are taken from the key, not from the fields stored beside it, so an entry
  // can't contradict its id.
  const identity = parsePluginId(id);
  const installPath = limitedString(record?.installPath, MAX_PATH_LENGTH);
  const version = str(record?.version);
  if (!record || !identity || !installPath || !validPluginVersion(version)) return null;
  // Doubtful flags count as off: only the value true enables or adopts. `config` and `servers`
  // stay absent when the file has no such map, and damaged members are dropped without losing the
  // plugin.
  return {
    ...identity,
    installPath,
    version,
    installedAt: limitedString(record.installedAt, MAX_DATE_LENGTH),
    lastUpdated: limitedString(record.lastUpdated, MAX_DATE_LENGTH),
    enabled: record.enabled === true,
    ...(record.adopted === true && { adopted: true }),
    ...(asRecord(record.config) && { config: readMap(record.config, MAX_CONFIG_ENTRIES, parseConfigValue) }),
    ...(asRecord(record.servers) && { servers: readMap(record.servers, MAX_SERVERS, parseServerDecision) }),
  };
}

function parseConfigValue(key: string, value: unknown): string | null {
  const isValid = validConfigKey(key) && typeof value === "string" && value.length <= MAX_CONFIG_VALUE_LENGTH;
  return isValid ? value : null;
}

function parseServerDecision(name: string, value: unknown): PluginServerDecision | null {
  const record = asRecord(value);
  const entryHash = str(record?.entryHash);
  // Without a valid digest the decision can't be tied to an entry, so it is dropped.
  // `serverEnabled` then decides as if none had been stored, which keeps a local program off.
  const isValid = name.length <= MAX_SERVER_NAME_LENGTH && ENTRY_HASH.test(entryHash);
  return isValid && typeof record?.enabled === "boolean" ? { enabled: record.enabled, entryHash } : null;
}

/**
 * A text that is too long becomes empty instead of being cut, because a shortened path would name
 * a different folder.
 */
function limitedString(value: unknown, maximum: number): string {
  const text = asString(value) ?? "";
  return text.length <= maximum ? text : "";
}
