/*
 * Answers the pages' plugin requests by checking the raw parameters and handing the work to the
 * install and settings helpers, with the present state folder as their root. Handlers that alter
 * something store it first and then call `changed`, which takes one new snapshot, pushes it to the
 * pages, notifies the connectors and refreshes the agent. A handler that throws before that point
 * announces nothing. Where servers may have become usable, `probeServers` follows last, because it
 * reads the stored entry again. `take` runs ahead of a few requests to pick up plugin folders that
 * have moved.
 */
import { t } from "../../shared/language/ui-language.ts";
import type { PluginSettingsSnapshot } from "../../shared/plugins/plugin-settings.ts";
import type { PageMethod } from "../../shared/protocol/method-tables.ts";
import type { Requests } from "../../shared/protocol/requests.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { asRecord, type JsonRecord, str } from "../../shared/text/json-values.ts";
import type { BridgeServices } from "../bridge/bridge-services.ts";
import type { Subsystem } from "../bridge/subsystem.ts";
import { log } from "../diagnostics/log.ts";
import { storeRoot } from "../state/state-directory.ts";
import { installedEntry, uninstallPlugin } from "./install/installation.ts";
import { addMarketplace, removeMarketplace, updateMarketplace } from "./install/marketplaces.ts";
import {
  configurePlugin,
  invalidConfigKey,
  setPluginEnabled,
  setPluginServerEnabled,
} from "./install/plugin-choices.ts";
import { pluginServersOf } from "./plugin-servers.ts";
import { validConfigKey, validMarketplaceName } from "./registry/plugin-names.ts";
import { MAX_SOURCE_LENGTH, readPluginRegistry } from "./registry/registry.ts";
import { claudeConfigDir, followClaudeCode } from "./settings/claude-code.ts";
import { installPluginById, requiredPluginId } from "./settings/install-target.ts";
import { pluginInstallNext, pluginSettingsSnapshot } from "./settings/settings-snapshot.ts";

/**
 * The registry has the same limit: a decision stored under a longer name would be dropped the next
 * time the file is read.
 */
const MAX_SERVER_NAME_LENGTH = 100;
/** Before these requests the plugins' files must be found. */
const USES_PLUGINS: readonly PageMethod[] = ["plugins/list", "skills/list", "agent/start"];

/** What plugins need from the connectors, since their servers are listed there. */
interface ConnectorView {
  /** Called when plugins' servers were added, removed or changed. */
  changed(): void;
  /** Asks a server for its tools, so that the settings show them. */
  probe(harnessName: string): void;
}

/** Installs and removes plugins and their marketplaces, and stores the person's decisions about them. */
export function plugins(host: BridgeServices, connectors?: ConnectorView): Subsystem {
  /** Tells pages, connectors and agents of a change; a running turn is not affected. */
  const changed = (): PluginSettingsSnapshot => {
    // Taken after the caller has stored its change. The same object is pushed and returned, so the
    // page that asked and the pages that are told see one state.
    const settings = pluginSettingsSnapshot(storeRoot(), claudeConfigDir());
    host.push({ kind: "plugins-changed", settings });
    // The change is already stored and pushed here. An error passed on would report a finished
    // change as failed and skip the agent's refresh below, so it is only logged.
    try {
      connectors?.changed();
    } catch (error) {
      log("plugins", "could not notify the connector view:", errorMessage(error));
    }
    host.agent.refreshLocalProviderConfiguration();
    return settings;
  };
  // Asks for tools only from enabled servers of an enabled plugin. The entry comes from the
  // registry, not from the caller, so the decision must have been stored before this is called.
  const probeServers = (id: string) => {
    const root = storeRoot();
    const entry = installedEntry(id, root);
    if (!connectors || !entry.enabled) return;
    for (const { enabled, harnessName } of pluginServersOf(id, entry, root)) {
      if (enabled) connectors.probe(harnessName);
    }
  };
  const requests = {
    "plugins/list": () => pluginSettingsSnapshot(storeRoot(), claudeConfigDir()),
    "plugins/marketplace/add": async (params: JsonRecord) => {
      const source = str(params.source).trim();
      // The limit is the one the registry applies when reading: a longer source would read back as
      // empty, and the marketplace would vanish from the list.
      if (source === "" || source.length > MAX_SOURCE_LENGTH) {
        throw new Error(t("Informe a origem do marketplace.", "Provide the marketplace source."));
      }
      await addMarketplace(source, storeRoot());
      return changed();
    },
    "plugins/marketplace/remove": (params: JsonRecord) => {
      removeMarketplace(requiredMarketplaceName(params), storeRoot());
      return changed();
    },
    "plugins/marketplace/update": async (params: JsonRecord) => {
      // A missing or empty name means all registered marketplaces, in sorted order. A name of
      // blanks is not empty: it is trimmed to nothing and then refused as invalid.
      const names = params.name
        ? [requiredMarketplaceName(params)]
        : Object.keys(readPluginRegistry().marketplaces).sort();
      const failures: string[] = [];
      // One marketplace that fails doesn't keep the later ones from being updated.
      for (const name of names) {
        try {
          await updateMarketplace(name, storeRoot());
        } catch (error) {
          failures.push(`${name}: ${errorMessage(error)}`);
        }
      }
      // Comes before the error, because some marketplaces may have been updated. If "a" fails and
      // "b" succeeds, the pages get the new snapshot and the request still ends with "a: " and the
      // reason.
      const settings = changed();
      if (failures.length > 0) throw new Error(failures.join(" "));
      return settings;
    },
    "plugins/install": async (params: JsonRecord) => {
      const root = storeRoot();
      const id = await installPluginById(str(params.id), root, claudeConfigDir());
      const next = pluginInstallNext(id, root);
      // The connectors hear of the new servers before they are asked to probe them.
      const settings = changed();
      probeServers(id);
      return { ...settings, id, next };
    },
    "plugins/uninstall": (params: JsonRecord) => {
      uninstallPlugin(requiredPluginId(str(params.id)), storeRoot());
      return changed();
    },
    "plugins/setEnabled": (params: JsonRecord) => {
      const { enabled } = params;
      // Only a real boolean counts. The text "false" would be truthy and would switch the plugin
      // on.
      if (typeof enabled !== "boolean") {
        throw new Error(t("Informe se o plugin fica ativo.", "Say whether the plugin is enabled."));
      }
      const id = requiredPluginId(str(params.id));
      setPluginEnabled(id, enabled, storeRoot());
      const settings = changed();
      if (enabled) probeServers(id);
      return settings;
    },
    "plugins/setServerEnabled": (params: JsonRecord) => {
      const { enabled } = params;
      const server = str(params.server).trim();
      if (typeof enabled !== "boolean" || server === "" || server.length > MAX_SERVER_NAME_LENGTH) {
        throw new Error(
          t("Informe o servidor e se ele fica ativo.", "Provide the server and whether it is enabled."),
        );
      }
      const id = requiredPluginId(str(params.id));
      setPluginServerEnabled(id, server, enabled, storeRoot());
      const settings = changed();
      // Covers all enabled servers of the plugin, not just this one, and does nothing while the
      // plugin itself is off.
      if (enabled) probeServers(id);
      return settings;
    },
    "plugins/configure": (params: JsonRecord) => {
      const values = configValues(params.values);
      const id = requiredPluginId(str(params.id));
      configurePlugin(id, values, storeRoot());
      const settings = changed();
      // A server's entry can refer to the plugin's settings, so new values can change what a
      // server answers.
      probeServers(id);
      return settings;
    },
  } satisfies Requests;
  return {
    requests,
    take(method) {
      // The method is compared first, so that other requests cause no file access. `changed` runs
      // only when a plugin was registered at a new folder.
      if (USES_PLUGINS.includes(method) && followClaudeCode(storeRoot(), claudeConfigDir())) changed();
      return undefined;
    },
  };
}

/**
 * Answers the trimmed name. The reserved names "local" and "claude-code" are refused too, so they
 * can't be updated or removed as marketplaces.
 */
function requiredMarketplaceName(params: JsonRecord): string {
  const name = str(params.name).trim();
  if (validMarketplaceName(name)) return name;
  throw new Error(t("Nome de marketplace inválido.", "Invalid marketplace name."));
}

function configValues(value: unknown): Record<string, string> {
  const values = asRecord(value);
  if (!values) throw new Error(t("Informe os valores a gravar.", "Provide the values to store."));
  // One wrong entry refuses the whole request before anything is stored. `{ ok: "1", "a-b": "2" }`
  // fails because of the hyphen in "a-b", and "ok" isn't written either.
  const wrong = Object.entries(values).find(
    ([key, text]) => !validConfigKey(key) || typeof text !== "string",
  );
  if (wrong) throw invalidConfigKey(wrong[0]);
  return values as Record<string, string>;
}
