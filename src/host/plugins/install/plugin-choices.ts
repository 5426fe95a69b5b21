import { t } from "../../../shared/language/ui-language.ts";
import { setPluginVariables } from "../../connectors/servers/credentials-file.ts";
import { inspectPlugin } from "../package/inspection.ts";
import { validConfigKey } from "../registry/plugin-names.ts";
import {
  MAX_CONFIG_VALUE_LENGTH,
  type PluginRegistryEntry,
  updatePluginRegistry,
} from "../registry/registry.ts";
import { mcpEntryHash } from "../server-consent.ts";
import { installedEntry } from "./installation.ts";

// The person's decisions about an installed plugin.

const MAX_CONFIG_VALUES = 64;

export function setPluginEnabled(id: string, enabled: boolean, root: string): void {
  installedEntry(id, root);
  changeEntry(id, root, (entry) => {
    entry.enabled = enabled;
  });
}

/**
 * Switches a server on or off. For a program on this machine this is also the consent to run it as it is declared
 * now.
 */
export function setPluginServerEnabled(id: string, server: string, enabled: boolean, root: string): void {
  const declared = inspectPlugin(installedEntry(id, root).installPath).servers.get(server);
  if (!declared) {
    throw new Error(
      t(
        `O plugin "${id}" não declara o servidor "${server}".`,
        `Plugin "${id}" does not declare a server named "${server}".`,
      ),
    );
  }
  changeEntry(id, root, (entry) => {
    entry.servers = { ...entry.servers, [server]: { enabled, entryHash: mcpEntryHash(declared) } };
  });
}

/** Stores the person's values; secrets go to a separate file. An empty value removes the stored one. */
export function configurePlugin(id: string, values: Readonly<Record<string, string>>, root: string): void {
  const { installPath } = installedEntry(id, root);
  const given = Object.entries(values);
  if (given.length > MAX_CONFIG_VALUES) {
    throw new Error(t("Valores demais de uma vez.", "Too many values at once."));
  }
  const wrong = given.find(([key, value]) => !validConfigKey(key) || value.length > MAX_CONFIG_VALUE_LENGTH);
  if (wrong) throw invalidConfigKey(wrong[0]);
  const fields = inspectPlugin(installPath).manifest?.userConfig ?? [];
  const isPlain = (key: string) => fields.some((field) => field.key === key && !field.sensitive);
  // An update of the plugin may have made a secret of a field, or the other way round: the other file forgets it.
  const valuesOf = (isHere: (key: string) => boolean) =>
    Object.fromEntries(given.map(([key, value]) => [key, isHere(key) ? value : ""]));
  changeEntry(id, root, (entry) => {
    const config = Object.entries({ ...entry.config, ...valuesOf(isPlain) });
    const kept = config.filter(([, value]) => value !== "");
    if (kept.length > 0) entry.config = Object.fromEntries(kept);
    else delete entry.config;
  });
  setPluginVariables(
    id,
    valuesOf((key) => !isPlain(key)),
    root,
  );
}

export const invalidConfigKey = (key: string) =>
  new Error(
    t(
      `Chave de configuração inválida: ${key.slice(0, 64)}`,
      `Invalid configuration key: ${key.slice(0, 64)}`,
    ),
  );

function changeEntry(id: string, root: string, change: (entry: PluginRegistryEntry) => void): void {
  updatePluginRegistry(root, ({ plugins }) => {
    const entry = plugins[id];
    if (!entry) return false;
    change(entry);
    return true;
  });
}
