import type { Method } from "../protocol/method.ts";
import type { PluginInstallNext, PluginSettingsSnapshot } from "./plugin-settings.ts";

interface Identified {
  id: string;
}

export interface PluginMethods {
  "plugins/list": Method<undefined, PluginSettingsSnapshot>;
  "plugins/marketplace/add": Method<{ source: string }, PluginSettingsSnapshot>;
  "plugins/marketplace/remove": Method<{ name: string }, PluginSettingsSnapshot>;
  /** All of them without a name. */
  "plugins/marketplace/update": Method<{ name?: string }, PluginSettingsSnapshot>;
  /** Also brings an installed plugin up to date. */
  "plugins/install": Method<Identified, PluginSettingsSnapshot & { id: string; next: PluginInstallNext }>;
  "plugins/uninstall": Method<Identified, PluginSettingsSnapshot>;
  "plugins/setEnabled": Method<Identified & { enabled: boolean }, PluginSettingsSnapshot>;
  "plugins/setServerEnabled": Method<
    Identified & { server: string; enabled: boolean },
    PluginSettingsSnapshot
  >;
  /** An empty value takes the stored one away. */
  "plugins/configure": Method<Identified & { values: Record<string, string> }, PluginSettingsSnapshot>;
}
