import type { ServerTransport } from "../connectors/server-entry.ts";

export interface MarketplaceInfo {
  name: string;
  /** As the person entered it: "owner/repo", an address or a folder. */
  source: string;
  /** "" for the official one until the person adds it. */
  installLocation: string;
  lastUpdated: string;
  pluginCount: number;
  official: boolean;
  /** Why its list cannot be read. */
  error?: string;
}

/** One connector that an installed plugin brings. */
export interface PluginServerInfo {
  name: string;
  /** Its name among all connectors. */
  harnessName: string;
  transport: ServerTransport;
  enabled: boolean;
  /** The whole command of a program on this machine. */
  command?: string;
  /** With a mask in place of each secret. */
  env?: Record<string, string>;
  cwd?: string;
}

/** A value that the person gives a plugin. */
export interface PluginConfigFieldInfo {
  key: string;
  title: string;
  description: string;
  sensitive: boolean;
  required: boolean;
  /** Whether a value is stored. */
  set: boolean;
}

/** A plugin that is installed here, or that could be. */
export interface PluginInfo {
  /** "name@marketplace" */
  id: string;
  name: string;
  displayName: string;
  description: string;
  version?: string;
  category?: string;
  homepage?: string;
  source: "marketplace" | "claude-code" | "local";
  marketplace?: string;
  /** Its files exist. */
  installed: boolean;
  enabled: boolean;
  /** The files belong to another program. */
  adopted?: true;
  installPath?: string;
  components: { mcpServers: string[]; skills: string[]; commands: string[]; unsupported: string[] };
  servers: PluginServerInfo[];
  /** Variables of its connectors that have no value. */
  missingVariables: string[];
  userConfig: PluginConfigFieldInfo[];
  error?: string;
}

export interface PluginSettingsSnapshot {
  marketplaces: MarketplaceInfo[];
  /** First the installed ones, then those of another agent on this machine, then those offered by marketplaces. */
  plugins: PluginInfo[];
  claudeCodeAvailable: boolean;
}

/** What the person still has to do for a plugin. */
export interface PluginInstallNext {
  /** Required values that are missing. */
  configure: string[];
  /** Connectors that may need a sign-in. */
  login: string[];
}
