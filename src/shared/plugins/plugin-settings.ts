import type { ServerTransport } from "../connectors/server-entry.ts";

export interface MarketplaceInfo {
  name: string;
  /** As it was added: "owner/repo", an address or a folder. */
  source: string;
  /** "" for the official one as long as nobody has added it. */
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
  /** Whether there is one. */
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
  /** Its files are there. */
  installed: boolean;
  enabled: boolean;
  /** The files belong to another program. */
  adopted?: true;
  installPath?: string;
  components: { mcpServers: string[]; skills: string[]; commands: string[]; unsupported: string[] };
  servers: PluginServerInfo[];
  /** What its connectors refer to and nobody has given a value. */
  missingVariables: string[];
  userConfig: PluginConfigFieldInfo[];
  error?: string;
}

export interface PluginSettingsSnapshot {
  marketplaces: MarketplaceInfo[];
  /** Installed ones, those of another agent on this machine, then what the marketplaces offer. */
  plugins: PluginInfo[];
  claudeCodeAvailable: boolean;
}

/** What a plugin still needs from the person. */
export interface PluginInstallNext {
  /** Required values that are missing. */
  configure: string[];
  /** Connectors that may want a sign-in. */
  login: string[];
}
