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

// What is stored of a plugin's connectors stands under their names beside all others.

interface NamedServer {
  server: string;
  harnessName: string;
}

/** As the plugin declares them, or as they were declared when somebody last decided about them. */
export function pluginServerNames(id: string, entry: PluginRegistryEntry, root: string): NamedServer[] {
  const declared = pluginServersOf(id, entry, root);
  if (declared.length > 0) return declared;
  const decided = Object.keys(entry.servers ?? {}).sort();
  return decided.map((server) => ({
    server,
    harnessName: pluginServerHarnessName(entry.name, server, decided.length),
  }));
}

/** The names that belong to somebody else than the plugins `except`. */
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
