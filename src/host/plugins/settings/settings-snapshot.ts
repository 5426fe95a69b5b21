/*
 * Gathers from the registry, the plugins' own files and Claude Code's folders what the settings
 * show about plugins. The snapshot joins three groups that don't overlap by id: installed plugins,
 * those that Claude Code has but that were not adopted, and those that marketplaces offer. The
 * snapshot and the list of next steps both go through `describeInstalled`, so they agree on which
 * values are set. Stored values are looked at by name only: the result tells that one exists, not
 * what it is.
 */
import { existsSync } from "node:fs";
import type { McpServerEntry } from "../../../shared/connectors/server-entry.ts";
import type {
  MarketplaceInfo,
  PluginInfo,
  PluginInstallNext,
  PluginServerInfo,
  PluginSettingsSnapshot,
} from "../../../shared/plugins/plugin-settings.ts";
import { MCP_SECRET_PLACEHOLDER } from "../../../shared/settings/protocol-constants.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { pluginVariableNames } from "../../connectors/servers/credentials-file.ts";
import { literalSecretEnvNames } from "../../connectors/servers/secrets.ts";
import { scrubHarnessEnvironment } from "../../harness/child/command/environment.ts";
import { installedEntry } from "../install/installation.ts";
import { isOfficialSource, MAX_MARKETPLACE_ENTRIES } from "../install/marketplace-listing.ts";
import { registeredMarketplace } from "../install/marketplaces.ts";
import { inspectPlugin, type PluginInspection } from "../package/inspection.ts";
import type { PluginConfigField } from "../package/manifest.ts";
import { type PluginMcpServer, pluginServersOf } from "../plugin-servers.ts";
import {
  CLAUDE_CODE_MARKETPLACE,
  LOCAL_MARKETPLACE,
  OFFICIAL_MARKETPLACE_NAME,
  OFFICIAL_MARKETPLACE_SOURCE,
  pluginId,
} from "../registry/plugin-names.ts";
import {
  type PluginRegistry,
  type PluginRegistryEntry,
  readPluginRegistry,
  sortedPluginEntries,
} from "../registry/registry.ts";
import { type ClaudeCodePlugin, claudeCodeAvailable, discoverClaudeCodePlugins } from "./claude-code.ts";

/**
 * Captures the 1 to 200 characters between the braces: `${user_config.token}` gives
 * `user_config.token`, while `${}` is no reference. `matchAll` needs the global flag.
 */
const VARIABLE = /\$\{([^}]{1,200})\}/g;
/** Variables that the host sets itself. */
const OWN_VARIABLES = ["CLAUDE_PLUGIN_ROOT", "CLAUDE_PLUGIN_DATA", "CLAUDE_PROJECT_DIR"];

/** All that the settings show about plugins, read from the files. Throws when the registry can't be read. */
export function pluginSettingsSnapshot(root: string, configDir: string): PluginSettingsSnapshot {
  const registry = readPluginRegistry(root);
  const { marketplaces, offered } = marketplacesOf(registry, root);
  const installed = sortedPluginEntries(registry).map(([id, entry]) => {
    // One plugin that can't be described must not cost the person the whole list, so it is shown
    // with its error.
    try {
      return describeInstalled(id, entry, root).info;
    } catch (error) {
      return undescribed(id, entry, errorMessage(error));
    }
  });
  // An adopted plugin is in the registry under this same id and already listed as installed, so it
  // is left out here.
  const elsewhere = discoverClaudeCodePlugins(configDir)
    .filter(({ name }) => !Object.hasOwn(registry.plugins, pluginId(name, CLAUDE_CODE_MARKETPLACE)))
    // Claude Code may have a plugin from two marketplaces; only the first is used.
    .filter(({ name }, at, all) => all.findIndex((other) => other.name === name) === at)
    .map(claudeCodePlugin);
  return {
    marketplaces,
    plugins: [...installed, ...elsewhere, ...offered],
    claudeCodeAvailable: claudeCodeAvailable(configDir),
  };
}

/** What the person still has to enter or allow for an installed plugin. */
export function pluginInstallNext(id: string, root: string): PluginInstallNext {
  // Errors are not caught here as they are in the snapshot, so a plugin that can't be read makes
  // the call fail.
  const { info, servers } = describeInstalled(id, installedEntry(id, root), root);
  // Names that `describeInstalled` adds to `userConfig` from references have `set: true`, so they
  // never appear under `configure`. A login is suggested only for enabled connectors that are
  // reached over a network and have no headers of their own.
  return {
    configure: info.userConfig.filter(({ required, set }) => required && !set).map(({ key }) => key),
    login: servers
      .filter(({ enabled, transport, entry }) => enabled && transport !== "stdio" && !entry.headers)
      .map(({ harnessName }) => harnessName),
  };
}

function describeInstalled(
  id: string,
  entry: PluginRegistryEntry,
  root: string,
): { info: PluginInfo; servers: PluginMcpServer[] } {
  // Inspected once and handed on to `pluginServersOf`, so the connectors and the description come
  // from the same reading.
  const contents = inspectPlugin(entry.installPath);
  const servers = pluginServersOf(id, entry, root, contents);
  const { manifest } = contents;
  const config = entry.config ?? {};
  // A value may be stored as a variable or in the entry's `config`; either makes it count as set.
  const stored = new Set([...pluginVariableNames(id, root), ...Object.keys(config)]);
  const fields = manifest?.userConfig ?? [];
  const referred = references(servers);
  const { name, version, enabled, installPath } = entry;
  const info: PluginInfo = {
    ...{ id, name, version },
    ...describedBy(contents, name),
    ...placeOf(entry),
    installed: manifest !== null,
    ...{ enabled, installPath },
    servers: servers.map(serverInfo),
    missingVariables: referred.filter((content) => {
      // The comparison uses the short name, but the list keeps the full text: for
      // `${user_config.token}` the lookup is for `token` and the result contains
      // `user_config.token`.
      const name = nameOf(content);
      // A default counts as a value even when it is empty, zero or false, because only `undefined`
      // means that there is none.
      return (
        !stored.has(name) && !fields.some(({ key, default: preset }) => key === name && preset !== undefined)
      );
    }),
    userConfig: [
      ...fields.map((field) => fieldInfo(field, stored.has(field.key))),
      // Secrets that have a value are listed too, since a refused token has to be replaced.
      ...[...new Set(referred.map(nameOf))]
        .filter((name) => stored.has(name) && !fields.some(({ key }) => key === name))
        .map((key) => ({ key, title: key, description: "", sensitive: true, required: true, set: true })),
    ],
  };
  return { info, servers };
}

/** The part of a plugin's description that comes from its own files. */
function describedBy({ manifest, ...contents }: PluginInspection, name: string) {
  const { error, serverErrors, servers, skills, commands, unsupported } = contents;
  // An error of the whole plugin takes precedence over those of single connectors, which are
  // joined as in "db: reason". Without errors this is an empty text, and the `error` field is then
  // left out.
  const problem =
    error ?? serverErrors.map(({ server, error }) => (server ? `${server}: ${error}` : error)).join(" ");
  return {
    displayName: manifest?.displayName ?? name,
    description: manifest?.description ?? "",
    ...(manifest?.category && { category: manifest.category }),
    ...(manifest?.homepage && { homepage: manifest.homepage }),
    components: {
      mcpServers: [...servers.keys()].sort(),
      skills,
      commands: commands.map((command) => command.name),
      unsupported,
    },
    ...(problem && { error: problem }),
  };
}

/**
 * Two marketplace names are markers and not real marketplaces, so the `marketplace` field is
 * filled in only for the remaining case.
 */
function placeOf({
  marketplace,
}: PluginRegistryEntry): Pick<PluginInfo, "source" | "marketplace" | "adopted"> {
  if (marketplace === CLAUDE_CODE_MARKETPLACE) return { source: "claude-code", adopted: true };
  return marketplace === LOCAL_MARKETPLACE ? { source: "local" } : { source: "marketplace", marketplace };
}

/**
 * A function and not a constant, so that each plugin gets arrays of its own and a change to one
 * can't show up in another.
 */
const nothingInside = () => ({
  components: { mcpServers: [], skills: [], commands: [], unsupported: [] },
  servers: [],
  missingVariables: [],
  userConfig: [],
});

function undescribed(id: string, entry: PluginRegistryEntry, error: string): PluginInfo {
  const { name, version, enabled, installPath } = entry;
  const { source } = placeOf(entry);
  // Reading the contents has just failed, so the existence of the folder decides here, where
  // `describeInstalled` asks for a manifest.
  const installed = existsSync(installPath);
  return {
    ...{ id, name, displayName: name, description: "", version, source, installed, enabled, installPath },
    ...nothingInside(),
    error,
  };
}

/**
 * The id is the one that the plugin would have once adopted, while `marketplace` still names where
 * Claude Code got it. It is shown as disabled, and none of its fields as set.
 */
function claudeCodePlugin({
  name,
  marketplace,
  version,
  installPath,
  installed,
}: ClaudeCodePlugin): PluginInfo {
  const contents = installed ? inspectPlugin(installPath) : undefined;
  const fields = contents?.manifest?.userConfig ?? [];
  // The order of the spreads matters: the plain name, the empty description and the empty
  // components are defaults that `describedBy` replaces when the files were read.
  return {
    ...{ id: pluginId(name, CLAUDE_CODE_MARKETPLACE), name, displayName: name, description: "" },
    ...(version && { version }),
    ...{ source: "claude-code", marketplace, installPath, enabled: false },
    installed: contents !== undefined && contents.manifest !== null,
    ...nothingInside(),
    ...(contents && describedBy(contents, name)),
    userConfig: fields.map((field) => fieldInfo(field, false)),
  };
}

/**
 * The default is taken out, so the settings receive the field without it and learn from `set`
 * alone whether a value is stored.
 */
function fieldInfo({ default: _, ...field }: PluginConfigField, set: boolean) {
  return { ...field, set };
}

function serverInfo({ server, harnessName, transport, enabled, entry }: PluginMcpServer): PluginServerInfo {
  const info = { name: server, harnessName, transport, enabled };
  // For connectors over a network neither the address nor the headers are passed on.
  if (transport !== "stdio") return info;
  const { command, args = [], env = {}, cwd } = entry;
  // Secrets written directly into the environment are replaced by the placeholder, so their names
  // stay visible but their values don't leave the host.
  const secrets = literalSecretEnvNames(env);
  const shown = Object.entries(env).map(([name, value]) => [
    name,
    secrets.includes(name) ? MCP_SECRET_PLACEHOLDER : value,
  ]);
  // The command is joined for display only: "npx" with "-y" and "db" becomes "npx -y db", without
  // quotes around arguments that contain spaces.
  return {
    ...info,
    ...(command && { command: [command, ...args].join(" ") }),
    ...(shown.length > 0 && { env: Object.fromEntries(shown) }),
    ...(cwd && { cwd }),
  };
}

/** The references in the entries of the plugin's connectors. */
function references(servers: readonly PluginMcpServer[]): string[] {
  // A variable that is set but empty still counts as missing, since the filter below tests whether
  // its value is truthy.
  const env = scrubHarnessEnvironment();
  const referred = servers.flatMap(({ entry, transport }) =>
    textsOf(entry)
      .flatMap((text) => [...text.matchAll(VARIABLE)].map(([, content = ""]) => content))
      // A program inherits the person's environment, so variables set there need no value.
      .filter((name) => transport !== "stdio" || !env[name]),
  );
  // `${PORT:-8080}` brings its own fallback and needs no value. Duplicates are removed by full
  // text, so `token` and `user_config.token` both stay; `describeInstalled` removes duplicates by
  // name where it needs to.
  return [...new Set(referred)]
    .filter((content) => !content.includes(":-") && !OWN_VARIABLES.includes(nameOf(content)))
    .sort();
}

/**
 * `user_config.token` and `token` both become `token`, the form in which stored names and field
 * keys are compared.
 */
const nameOf = (content: string) => content.replace(/^user_config\./, "");

/**
 * Only the values of `env` and `headers` are searched, not their names. Absent parts become empty
 * lists and vanish.
 */
function textsOf({ command, url, cwd, args = [], env = {}, headers = {} }: McpServerEntry): string[] {
  return [command, url, cwd, ...args, ...Object.values(env), ...Object.values(headers)].flatMap(
    (text) => text ?? [],
  );
}

function marketplacesOf(
  registry: PluginRegistry,
  root: string,
): { marketplaces: MarketplaceInfo[]; offered: PluginInfo[] } {
  // Filled as a side effect of the `map` below. The place is the plugin's position in its own
  // marketplace's listing, which the limit at the end relies on.
  const offers: [place: number, plugin: PluginInfo][] = [];
  const marketplaces = Object.entries(registry.marketplaces)
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map(([name, { source, installLocation, lastUpdated }]): MarketplaceInfo => {
      // When the listing can't be read, the marketplace is still shown, with the error and a count
      // of zero.
      const read = registeredMarketplace(name, root, registry);
      const { plugins = [], skippedReasons = [] } = read.marketplace ?? {};
      // The reason matters to the person once there is nothing to install.
      const error = "error" in read ? read.error : plugins.length === 0 ? skippedReasons[0] : undefined;
      for (const [place, plugin] of plugins.entries()) {
        const id = pluginId(plugin.name, name);
        if (Object.hasOwn(registry.plugins, id)) continue;
        // `author` is not passed on, and the listing's `source` gives way to the fixed word
        // "marketplace".
        const { source: _, author: _author, ...described } = plugin;
        const offered: PluginInfo = {
          ...{ id, ...described, displayName: plugin.name, source: "marketplace", marketplace: name },
          ...{ installed: false, enabled: false },
          ...nothingInside(),
        };
        offers.push([place, offered]);
      }
      return {
        ...{ name, source, installLocation, lastUpdated },
        pluginCount: plugins.length,
        official: name === OFFICIAL_MARKETPLACE_NAME || isOfficialSource(source),
        ...(error !== undefined && { error }),
      };
    });
  // The official marketplace is shown even when it is not registered; the empty location and date
  // then stand for the lack of a local copy.
  if (!marketplaces.some(({ official }) => official)) {
    marketplaces.push({
      ...{ name: OFFICIAL_MARKETPLACE_NAME, source: OFFICIAL_MARKETPLACE_SOURCE, installLocation: "" },
      ...{ lastUpdated: "", pluginCount: 0, official: true },
    });
  }
  // Of too many, each marketplace's first ones are offered: a large one leaves the others room.
  const first = new Set([...offers].sort(([a], [b]) => a - b).slice(0, MAX_MARKETPLACE_ENTRIES));
  // The sorted copy only chooses; filtering the original list keeps the plugins grouped by
  // marketplace. With a limit of 3, five plugins in A and two in B, the choice is A1, B1, A2 and
  // the result A1, A2, B1.
  return { marketplaces, offered: offers.filter((offer) => first.has(offer)).map(([, plugin]) => plugin) };
}
