/*
 * Reads Claude Code's lists of plugins and marketplaces, and registers chosen plugins here at
 * their existing folders, without a copy. Unreadable lists count as empty, so discovery doesn't
 * fail because of them. Adoption does fail, with a reason, when the folder, manifest or name
 * doesn't fit. `followClaudeCode` repeats the adoption for registered plugins whose folder has
 * disappeared, which is how they get a new path and version.
 */
import { existsSync, realpathSync } from "node:fs";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { t } from "../../../shared/language/ui-language.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asArray, asRecord, asString, type JsonRecord, str } from "../../../shared/text/json-values.ts";
import { log } from "../../diagnostics/log.ts";
import { isDirectory } from "../../files/is-directory.ts";
import { isBelow } from "../../files/path-containment.ts";
import { registerInstalledPlugin } from "../install/registration.ts";
import { inspectPlugin } from "../package/inspection.ts";
import { readBoundedJsonFile } from "../registry/bounded-json.ts";
import {
  CLAUDE_CODE_MARKETPLACE,
  parsePluginId,
  pluginId,
  validPluginName,
  validPluginVersion,
} from "../registry/plugin-names.ts";
import {
  compareUnits,
  MAX_PATH_LENGTH,
  MAX_PLUGINS,
  MAX_SOURCE_LENGTH,
  readPluginRegistryQuietly,
} from "../registry/registry.ts";

// Finds the plugins that Claude Code has on this machine. Its files are never changed.

const MAX_STATE_BYTES = 2 * 1024 * 1024;
const MAX_MARKETPLACES = 16;

export interface ClaudeCodePlugin {
  name: string;
  marketplace: string;
  /** Claude Code's own id for it. */
  claudeId: string;
  installPath: string;
  version?: string;
  /**
   * Whether the folder existed at the moment of discovery; the list may still name one that is
   * gone.
   */
  installed: boolean;
}

interface ClaudeCodeMarketplace {
  name: string;
  source: string;
  installLocation: string;
}

/**
 * An empty variable counts as unset. With no CLAUDE_CONFIG_DIR and HOME set to "/home/u", the
 * answer is "/home/u/.claude".
 */
export function claudeConfigDir(): string {
  const { CLAUDE_CONFIG_DIR, HOME } = process.env;
  return resolve(CLAUDE_CONFIG_DIR || join(HOME || homedir(), ".claude"));
}

const stateFile = (configDir: string, name: string) => join(configDir, "plugins", name);

/**
 * Tells only that the list exists, not that it can be read or names any plugin.
 */
export const claudeCodeAvailable = (configDir: string) =>
  existsSync(stateFile(configDir, "installed_plugins.json"));

export function discoverClaudeCodePlugins(configDir: string): ClaudeCodePlugin[] {
  const state = readState(configDir, "installed_plugins.json");
  // In an older format the whole file is the map.
  const installed = asRecord(state?.plugins) ?? ("version" in (state ?? {}) ? null : state);
  // A file that has a version but no map of plugins gives an empty list. Without that test its
  // other fields would be treated as plugin ids.
  return Object.entries(installed ?? {})
    .flatMap(([claudeId, records]): ClaudeCodePlugin[] => {
      const identity = parsePluginId(claudeId);
      const record = installRecord(records);
      const installPath = str(record?.installPath);
      // Entries without a usable id or path are left out one by one, and the others remain. An
      // invalid version costs only the version.
      if (!identity || installPath === "" || installPath.length > MAX_PATH_LENGTH) return [];
      const version = str(record?.version);
      return [
        {
          ...identity,
          claudeId,
          installPath,
          ...(validPluginVersion(version) && { version }),
          installed: isDirectory(installPath),
        },
      ];
    })
    .slice(0, MAX_PLUGINS)
    .sort((a, b) => compareUnits(a.claudeId, b.claudeId));
}

export function discoverClaudeCodeMarketplaces(configDir: string): ClaudeCodeMarketplace[] {
  return Object.entries(readState(configDir, "known_marketplaces.json") ?? {})
    .flatMap(([name, value]): ClaudeCodeMarketplace[] => {
      const record = asRecord(value);
      const installLocation = asString(record?.installLocation);
      if (!validPluginName(name) || !installLocation) return [];
      const origin = asRecord(record?.source);
      // The first text among repository, address and path wins: with both a `repo` of "owner/repo"
      // and a `url`, the source is "owner/repo". It is empty when none is given.
      const source = asString(origin?.repo) ?? asString(origin?.url) ?? str(origin?.path);
      return [{ name, source: source.slice(0, MAX_SOURCE_LENGTH), installLocation }];
    })
    .slice(0, MAX_MARKETPLACES);
}

/** Registers a plugin of Claude Code without copying it; answers its id here. */
export function adoptClaudeCodePlugin(name: string, root: string, configDir: string): string {
  // Matches by name alone. If "x@a" and "x@b" both have a folder, "x@a" is taken, because the list
  // is sorted by id.
  const found = discoverClaudeCodePlugins(configDir).find(
    (plugin) => plugin.name === name && plugin.installed,
  );
  if (!found) {
    throw new Error(
      t(
        `O Claude Code não tem o plugin "${name}" instalado.`,
        `Claude Code does not have the plugin "${name}" installed.`,
      ),
    );
  }
  // The path with its links resolved is the one that gets inspected and registered.
  const installPath = insidePluginsFolder(found.installPath, configDir);
  if (!installPath) {
    throw new Error(
      t(
        "O diretório do plugin fica fora da pasta de plugins do Claude Code e não pode ser adotado.",
        "The plugin directory sits outside Claude Code's plugins folder and cannot be adopted.",
      ),
    );
  }
  const { manifest, error, servers } = inspectPlugin(installPath);
  if (!manifest) {
    throw new Error(error ?? t("O manifesto do plugin é inválido.", "The plugin manifest is invalid."));
  }
  // The plugin is registered under `name`, and `followClaudeCode` later searches for that name, so
  // the manifest has to agree with it.
  if (manifest.name !== name) {
    throw new Error(
      t(
        `O manifesto declara o nome "${manifest.name}", não "${name}".`,
        `The manifest declares the name "${manifest.name}", not "${name}".`,
      ),
    );
  }
  // The manifest's version comes before the one in Claude Code's list. "local" stands in when
  // neither gives one.
  const version = manifest.version ?? found.version ?? "local";
  const marketplace = CLAUDE_CODE_MARKETPLACE;
  // The mark `adopted` makes the registry leave the path alone when the state folder moves, and
  // lets `followClaudeCode` find the entry again.
  registerInstalledPlugin(root, { name, marketplace, installPath, version, adopted: true }, servers);
  return pluginId(name, marketplace);
}

/**
 * Claude Code puts each version of a plugin into a folder of its own and removes the old one: registers the present
 * folders of plugins that are used here. Answers whether there were any.
 */
export function followClaudeCode(root: string, configDir: string): boolean {
  // Only adopted plugins are looked at. When the registry can't be read there are none, and the
  // request that led here goes on.
  const lost = Object.values(readPluginRegistryQuietly(root)?.plugins ?? {}).filter(
    ({ adopted, installPath }) => adopted && !isDirectory(installPath),
  );
  // In the usual case no folder is missing, and Claude Code's files needn't be read.
  if (lost.length === 0) return false;
  const present = discoverClaudeCodePlugins(configDir).filter(({ installed }) => installed);
  // A plugin that Claude Code no longer has is passed over and keeps its entry here. Trying to
  // adopt it would log the same failure at each of these requests.
  const moved = lost.filter(({ name }) => present.some((plugin) => plugin.name === name));
  // The returned id is a non-empty text and so counts as true. One plugin that can't be adopted is
  // logged and doesn't hold up the others.
  const followed = moved.filter(({ name }) => {
    try {
      return adoptClaudeCodePlugin(name, root, configDir);
    } catch (error) {
      log("plugins", `${name} could not be followed:`, errorMessage(error));
      return false;
    }
  });
  return followed.length > 0;
}

/** The real path, or null when it is outside of Claude Code's folder for plugins. */
function insidePluginsFolder(installPath: string, configDir: string): string | null {
  // `realpathSync` throws when either folder is missing, which leads to null as well. Both sides
  // are resolved, so that a linked configuration folder still contains its plugins.
  try {
    const plugins = realpathSync(join(configDir, "plugins"));
    const real = realpathSync(installPath);
    return isBelow(plugins, real) ? real : null;
  } catch {
    return null;
  }
}

/**
 * Null when the file is missing, too large, not valid JSON or not an object; callers treat these
 * alike.
 */
function readState(configDir: string, name: string): JsonRecord | null {
  const read = readBoundedJsonFile(stateFile(configDir, name), MAX_STATE_BYTES);
  return read && "value" in read ? asRecord(read.value) : null;
}

/** The installation for the whole user comes before those for single projects. */
function installRecord(records: unknown): JsonRecord | null {
  // A single record that isn't in a list is treated as a list of one. Without a record of scope
  // "user" the first one is used, and an empty list gives no record.
  const listed = asArray(records) ?? [records];
  return asRecord(listed.find((record) => asRecord(record)?.scope === "user") ?? listed[0]);
}
