/*
 * Works out the names under which plugin connectors keep their credentials and cached tools, and
 * clears or moves that data. Names come from a plugin's declaration or, failing that, from its
 * registry entry, and the same lookup supplies the names already taken by others. The state
 * functions take such a name and the root, and a move ends by forgetting the old name.
 */
import { errorMessage } from "../../../shared/text/error-message.ts";
import {
  clearServerCredentials,
  readOauthCredential,
  readServerVariables,
  setOauthCredential,
  setServerVariables,
} from "../../connectors/servers/credentials-file.ts";
import { listCustomMcpServers } from "../../connectors/servers/server-registry.ts";
import {
  cachedServer,
  forgetTools,
  readMcpToolsCache,
  rememberTools,
} from "../../connectors/servers/tools-cache.ts";
import { log } from "../../diagnostics/log.ts";
import { pluginServerHarnessName, pluginServersOf } from "../plugin-servers.ts";
import { type PluginRegistryEntry, readPluginRegistryQuietly } from "../registry/registry.ts";

// A plugin's connector, with the name under which its data is stored among all connectors.

interface NamedServer {
  server: string;
  harnessName: string;
}

/** The plugin's connectors as it declares them now, or if there are none, those about which a decision is stored. */
export function pluginServerNames(id: string, entry: PluginRegistryEntry, root: string): NamedServer[] {
  const declared = pluginServersOf(id, entry, root);
  if (declared.length > 0) return declared;
  // Sorting makes the order independent of how the registry lists its keys: "b", "a" gives "a",
  // "b".
  const decided = Object.keys(entry.servers ?? {}).sort();
  return decided.map((server) => ({
    server,
    harnessName: pluginServerHarnessName(entry.name, server, decided.length),
  }));
}

/** The connector names used by the person or by other plugins than `except`. */
export function claimedHarnessNames(root: string, except: readonly string[]): Set<string> {
  const plugins = Object.entries(readPluginRegistryQuietly(root)?.plugins ?? {});
  const others = plugins.filter(([id]) => !except.includes(id));
  return new Set([
    ...customServerNames(root),
    ...others.flatMap(([id, entry]) =>
      pluginServerNames(id, entry, root).map(({ harnessName }) => harnessName),
    ),
  ]);
}

function customServerNames(root: string): string[] {
  // A failed read is logged and counts as no custom servers, so the claimed names may then be
  // incomplete.
  try {
    return listCustomMcpServers(root).map(({ name }) => name);
  } catch (error) {
    log("plugins", "could not read the custom servers:", errorMessage(error));
    return [];
  }
}

export function forgetServerState(harnessName: string, root: string): void {
  clearServerCredentials(harnessName, root);
  forgetTools(harnessName, root);
}

/**
 * The two names must differ, because the last step clears `from` after the copies are written. If
 * a copy throws, `from` keeps its data. Whatever `from` lacks is not written, so `to` keeps its
 * own value there.
 */
export function moveServerState(from: string, to: string, root: string): void {
  const variables = readServerVariables(from, root);
  if (Object.keys(variables).length > 0) setServerVariables(to, variables, root);
  const grant = readOauthCredential(from, root);
  if (grant) setOauthCredential(to, grant, root);
  const known = cachedServer(readMcpToolsCache(root), from);
  if (known)
    rememberTools(to, { ok: true, tools: known.tools, authRequired: known.authRequired === true }, root);
  forgetServerState(from, root);
}
