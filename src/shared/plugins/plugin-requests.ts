/*
 * Types the plugin requests by name, each with its parameters and its result. Every result
 * contains the whole PluginSettingsSnapshot, so a caller gets the full state after a change and
 * needs no second "plugins/list". Only "plugins/install" adds to it: the id and what is still to
 * be configured or signed in to.
 */
import type { Method } from "../protocol/method.ts";
import type { PluginInstallNext, PluginSettingsSnapshot } from "./plugin-settings.ts";

interface Identified {
  id: string;
}

export interface PluginMethods {
  "plugins/list": Method<undefined, PluginSettingsSnapshot>;
  "plugins/marketplace/add": Method<{ source: string }, PluginSettingsSnapshot>;
  "plugins/marketplace/remove": Method<{ name: string }, PluginSettingsSnapshot>;
  /** Without a name, all marketplaces are updated. */
  "plugins/marketplace/update": Method<{ name?: string }, PluginSettingsSnapshot>;
  /** Also updates an installed plugin. */
  "plugins/install": Method<Identified, PluginSettingsSnapshot & { id: string; next: PluginInstallNext }>;
  "plugins/uninstall": Method<Identified, PluginSettingsSnapshot>;
  "plugins/setEnabled": Method<Identified & { enabled: boolean }, PluginSettingsSnapshot>;
  "plugins/setServerEnabled": Method<
    Identified & { server: string; enabled: boolean },
    PluginSettingsSnapshot
  >;
  /** An empty value removes the stored one. */
  "plugins/configure": Method<Identified & { values: Record<string, string> }, PluginSettingsSnapshot>;
}
