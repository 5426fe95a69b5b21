import { createHash } from "node:crypto";
import { entryTransport, type McpServerEntry } from "../../../shared/connectors/server-entry.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { pluginVariableNames } from "../../connectors/servers/credentials-file.ts";
import { log } from "../../diagnostics/log.ts";
import { pluginTree } from "../../hooks/digests.ts";
import { ensureDir } from "../../state/state-directory.ts";
import { inspectPlugin } from "../package/inspection.ts";
import { MANIFEST_FILES } from "../package/manifest.ts";
import { pluginDataDir } from "../registry/plugin-folders.ts";
import { pluginId } from "../registry/plugin-names.ts";
import { type PluginRegistryEntry, updatePluginRegistry } from "../registry/registry.ts";
import { getsOneOf, mcpEntryHash, serverDecisions } from "../server-consent.ts";
import { INSTALLED_LIMITS } from "./plugin-copy.ts";

type Placed = Pick<PluginRegistryEntry, "name" | "marketplace" | "installPath" | "version" | "adopted">;

/**
 * Enters an installed plugin into the registry in one write. The person's earlier choices stay, also those stored
 * under `formerIds`, whose entries are replaced. Consent to a command only stays if the command and its files are the
 * same. Their secrets go to no address that is new in this version until they allow it. The plugin's defaults count as a
 * part of both.
 */
export function registerInstalledPlugin(
  root: string,
  plugin: Placed,
  servers: ReadonlyMap<string, McpServerEntry>,
  formerIds: readonly string[] = [],
): void {
  const id = pluginId(plugin.name, plugin.marketplace);
  const now = new Date().toISOString();
  const ids = [id, ...formerIds];
  const secretsOf = (known: string) => pluginVariableNames(known, root);
  updatePluginRegistry(root, ({ plugins }) => {
    const previousId = ids.find((known) => plugins[known]) ?? id;
    const previous = plugins[previousId];
    // The secrets of other plugins whose place it takes are new to its servers.
    const brought = ids.filter((known) => known !== previousId).flatMap(secretsOf);
    for (const former of formerIds) delete plugins[former];
    const { name, marketplace, installPath, version, adopted } = plugin;
    const consent = previous && {
      ...(runsTheSameFiles(previous, plugin) ? previous.servers : refusals(previous)),
      ...unknownServers(servers, previous, ids.flatMap(secretsOf), [
        ...changedDefaults(previous, plugin),
        ...brought,
      ]),
    };
    plugins[id] = {
      ...{ name, marketplace, installPath, version },
      installedAt: previous?.installedAt || now,
      lastUpdated: now,
      enabled: previous?.enabled ?? true,
      ...(adopted && { adopted }),
      ...(previous?.config && { config: previous.config }),
      servers: serverDecisions(servers, consent),
    };
  });
  try {
    ensureDir(pluginDataDir(id, root));
  } catch (error) {
    log("plugins", "could not create the plugin data directory:", errorMessage(error));
  }
}

/** A command often runs a file of its plugin, so with other files it is another program. */
function runsTheSameFiles(before: PluginRegistryEntry, after: Placed): boolean {
  if (before.installPath === after.installPath) return true;
  try {
    return programDigest(before.installPath) === programDigest(after.installPath);
  } catch (error) {
    log("plugins", "could not compare the plugin with its last version:", errorMessage(error));
    return false;
  }
}

const isManifest = (inside: string) => MANIFEST_FILES.some((file) => file === inside);

/**
 * A digest of all files except the manifest, which changes with each version and whose declarations are compared
 * separately.
 */
function programDigest(pluginRoot: string): string {
  const content = createHash("sha256");
  const limits = { ...INSTALLED_LIMITS, fileBytes: INSTALLED_LIMITS.bytes };
  for (const { inside, mode, bytes } of pluginTree(pluginRoot, undefined, limits)) {
    if (bytes && !isManifest(inside)) {
      content.update(JSON.stringify([inside, mode, bytes.length])).update(bytes);
    }
  }
  return content.digest("hex");
}

function refusals({ servers = {} }: PluginRegistryEntry): PluginRegistryEntry["servers"] {
  return Object.fromEntries(Object.entries(servers).filter(([, { enabled }]) => !enabled));
}

/** The settings for which another value counts now, though the person has entered none. */
function changedDefaults({ installPath, config = {} }: PluginRegistryEntry, after: Placed): string[] {
  const defaultsOf = (folder: string) =>
    new Map(inspectPlugin(folder).manifest?.userConfig.map((field) => [field.key, field.default]));
  const [former, present] = [defaultsOf(installPath), defaultsOf(after.installPath)];
  return [...new Set([...former.keys(), ...present.keys()])].filter(
    (key) => former.get(key) !== present.get(key) && !Object.hasOwn(config, key),
  );
}

/**
 * Refuses the programs, and the servers on the network that would get one of the person's `secrets`, unless the last
 * version declared them alike.
 */
function unknownServers(
  servers: ReadonlyMap<string, McpServerEntry>,
  { servers: before = {} }: PluginRegistryEntry,
  secrets: readonly string[],
  changed: readonly string[],
): PluginRegistryEntry["servers"] {
  const refused = [...servers].flatMap(([name, entry]) => {
    const entryHash = mcpEntryHash(entry);
    const isSame = Object.hasOwn(before, name) && before[name]?.entryHash === entryHash;
    const isKnown = isSame && !getsOneOf(changed, entry);
    return isKnown || (entryTransport(entry) !== "stdio" && !getsOneOf(secrets, entry))
      ? []
      : [[name, { enabled: false, entryHash }]];
  });
  return Object.fromEntries(refused);
}
