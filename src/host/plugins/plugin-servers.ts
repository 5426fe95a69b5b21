import {
  entryTransport,
  type McpServerEntry,
  type ServerTransport,
} from "../../shared/connectors/server-entry.ts";
import { pluginVariableNames } from "../connectors/servers/credentials-file.ts";
import { mcpServerNameProblem } from "../connectors/servers/server-entry.ts";
import { withDefaults } from "../connectors/servers/variables.ts";
import { storeRoot } from "../state/state-directory.ts";
import { inspectPlugin, type PluginInspection } from "./package/inspection.ts";
import { pluginDataDir } from "./registry/plugin-folders.ts";
import {
  type PluginRegistryEntry,
  readPluginRegistryQuietly,
  sortedPluginEntries,
} from "./registry/registry.ts";
import { mcpEntryHash, serverEnabled } from "./server-consent.ts";

const MAX_PLUGIN_SERVERS = 64;

/** One connector that an installed plugin brings. */
export interface PluginMcpServer {
  pluginId: string;
  pluginName: string;
  /** Its name inside the plugin. */
  server: string;
  /** Its name beside all other connectors. */
  harnessName: string;
  transport: ServerTransport;
  /** As declared, with the paths of the plugin's folders and its defaults filled in: the person sees what runs. */
  entry: McpServerEntry;
  /** Whether it may run. For a program: whether the person has allowed exactly this command. */
  enabled: boolean;
  /** The digest of the entry as it was declared. */
  entryHash: string;
  /** The person's values for the plugin's settings, and its defaults for the others. */
  config: Record<string, string>;
  /** The plugin's titles for these settings. */
  titles: Record<string, string>;
  pluginRoot: string;
  dataDir: string;
}

/** The connectors of all enabled plugins, including those that are switched off. */
export function pluginMcpServers(root = storeRoot()): PluginMcpServer[] {
  const registry = readPluginRegistryQuietly(root);
  return (registry ? sortedPluginEntries(registry) : [])
    .flatMap(([id, entry]) => (entry.enabled ? pluginServersOf(id, entry, root) : []))
    .slice(0, MAX_PLUGIN_SERVERS);
}

/** The connectors of one plugin, even if the plugin is switched off. */
export function pluginServersOf(
  id: string,
  plugin: PluginRegistryEntry,
  root: string,
  { root: pluginRoot, manifest, servers }: PluginInspection = inspectPlugin(plugin.installPath),
): PluginMcpServer[] {
  if (!manifest) return [];
  const dataDir = pluginDataDir(id, root);
  const secrets = pluginVariableNames(id, root);
  const given = [...Object.keys(plugin.config ?? {}), ...secrets];
  const defaults = Object.fromEntries(
    manifest.userConfig.flatMap(({ key, default: preset }) =>
      preset === undefined || given.includes(key) ? [] : [[key, preset]],
    ),
  );
  const titles = Object.fromEntries(manifest.userConfig.map(({ key, title }) => [key, title]));
  return [...servers.keys()].sort().flatMap((server) => {
    const declared = servers.get(server) ?? {};
    const harnessName = pluginServerHarnessName(plugin.name, server, servers.size);
    if (mcpServerNameProblem(harnessName)) return [];
    const decisions = plugin.servers ?? {};
    const decision = Object.hasOwn(decisions, server) ? decisions[server] : undefined;
    return {
      pluginId: id,
      pluginName: plugin.name,
      server,
      harnessName,
      transport: entryTransport(declared),
      entry: substitutePluginPaths(declared, pluginRoot, dataDir, defaults),
      enabled: serverEnabled(declared, decision, secrets),
      entryHash: mcpEntryHash(declared),
      config: { ...defaults, ...plugin.config },
      titles,
      pluginRoot,
      dataDir,
    };
  });
}

/** If a plugin has a single server, that has the plugin's name. */
export const pluginServerHarnessName = (pluginName: string, server: string, serverCount: number) =>
  serverCount === 1 ? pluginName : `${pluginName}-${server}`;

export function substitutePluginPaths(
  entry: McpServerEntry,
  pluginRoot: string,
  dataDir: string,
  defaults: Readonly<Record<string, string>> = {},
): McpServerEntry {
  // All at once, since a folder's name may make up a reference, too.
  const values = { ...defaults, CLAUDE_PLUGIN_ROOT: pluginRoot, CLAUDE_PLUGIN_DATA: dataDir };
  const put = (text: string) => withDefaults(text, values);
  const putAll = (map: Record<string, string>) =>
    Object.fromEntries(Object.entries(map).map(([name, value]) => [name, put(value)]));
  const { command, url, cwd, args, env, headers } = entry;
  return {
    ...entry,
    ...(command !== undefined && { command: put(command) }),
    ...(url !== undefined && { url: put(url) }),
    ...(cwd !== undefined && { cwd: put(cwd) }),
    ...(args && { args: args.map(put) }),
    ...(env && { env: putAll(env) }),
    ...(headers && { headers: putAll(headers) }),
  };
}
