import { type ReadonlySignal, signal } from "@preact/signals";
import type { McpServerInfo } from "../../../shared/connectors/connector-records.ts";
import type { PluginInfo, PluginSettingsSnapshot } from "../../../shared/plugins/plugin-settings.ts";
import type { Host } from "../../host/bridge.ts";
import { onePer } from "../../store/one-per.ts";

/** The changes of an upgrade, until the person has decided about them. */
export interface Upgrade {
  /** The version before the upgrade. */
  version: string;
  /** The earlier commands of connectors that were allowed and have changed; "" for those on the network. */
  commands: ReadonlyMap<string, string>;
}

/** Installed by another agent on this machine, and not used here. */
export const isElsewhere = ({ source, adopted }: PluginInfo) => source === "claude-code" && !adopted;

/** Installed here; its files may be missing. */
export const isHere = (plugin: PluginInfo) => plugin.installPath !== undefined && !isElsewhere(plugin);

/** Marketplaces and plugins as the host reports them; every request of this page answers with all of them. */
interface PluginState {
  readonly settings: ReadonlySignal<PluginSettingsSnapshot | undefined>;
  readonly upgrades: ReadonlySignal<ReadonlyMap<string, Upgrade>>;
  /** The connectors of plugins, by their names among all connectors. */
  readonly connectors: ReadonlySignal<ReadonlyMap<string, McpServerInfo>>;
  read(): Promise<void>;
  /** Upgrades a plugin and answers its id, which may have changed. */
  upgrade(plugin: PluginInfo): Promise<string>;
  /** Notes that the person has decided about a connector. */
  settle(id: string, server: string): void;
}

export const pluginState = onePer(createState);

function createState(host: Host): PluginState {
  const settings = signal<PluginSettingsSnapshot>();
  const upgrades = signal<ReadonlyMap<string, Upgrade>>(new Map());
  const connectors = signal<ReadonlyMap<string, McpServerInfo>>(new Map());
  const takeConnectors = (servers: readonly McpServerInfo[]) => {
    connectors.value = new Map(servers.map((server) => [server.name, server]));
  };
  host.onPush((push) => {
    if (push.kind === "plugins-changed") settings.value = push.settings;
    if (push.kind === "mcp-changed") takeConnectors(push.settings.servers);
  });
  return {
    settings,
    upgrades,
    connectors,
    async read() {
      settings.value = await host.request("plugins/list");
      // Without them the page still works.
      void host.request("mcp/list").then(({ servers }) => takeConnectors(servers), console.error);
    },
    async upgrade(plugin) {
      const { marketplace, source } = plugin;
      if (source === "marketplace" && marketplace) {
        await host.request("plugins/marketplace/update", { name: marketplace });
      }
      const { id, ...after } = await host.request("plugins/install", { id: plugin.id });
      settings.value = after;
      const upgraded = after.plugins.find((other) => other.id === id);
      const change = upgraded && upgradeOf(plugin, upgraded);
      if (change) upgrades.value = new Map(upgrades.peek()).set(id, change);
      return id;
    },
    settle(id, server) {
      const upgrade = upgrades.peek().get(id);
      if (!upgrade?.commands.has(server)) return;
      const commands = new Map(upgrade.commands);
      commands.delete(server);
      upgrades.value = new Map(upgrades.peek()).set(id, { ...upgrade, commands });
    },
  };
}

/** The changes between two versions; undefined when there are none. */
function upgradeOf(before: PluginInfo, after: PluginInfo): Upgrade | undefined {
  const commands = new Map<string, string>();
  for (const server of after.servers) {
    const former = before.servers.find(({ name }) => name === server.name);
    if (!former?.enabled || server.enabled) continue;
    // Each version has its own folder, which does not count as a change.
    const text = commandText(former).replaceAll(before.installPath ?? "\0", () => after.installPath ?? "");
    commands.set(server.name, text);
  }
  if (before.version === after.version && commands.size === 0) return undefined;
  return { version: before.version ?? "", commands };
}

/** The command with everything that influences what it does. */
export function commandText({ command = "", env = {}, cwd }: PluginInfo["servers"][number]): string {
  const variables = Object.entries(env).map(([name, value]) => `${name}=${value}`);
  return [...variables, command, ...(cwd ? [`(${cwd})`] : [])].join("\n");
}
