import { createHash } from "node:crypto";
import type { McpServerEntry } from "../../../shared/connectors/server-entry.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";
import { pluginTree } from "../../hooks/digests.ts";
import { ensureDir } from "../../state/state-directory.ts";
import { MANIFEST_FILES } from "../package/manifest.ts";
import { pluginDataDir } from "../registry/plugin-folders.ts";
import { pluginId } from "../registry/plugin-names.ts";
import { type PluginRegistryEntry, updatePluginRegistry } from "../registry/registry.ts";
import { serverDecisions } from "../server-consent.ts";
import { INSTALLED_LIMITS } from "./plugin-copy.ts";

type Placed = Pick<PluginRegistryEntry, "name" | "marketplace" | "installPath" | "version" | "adopted">;

/**
 * Enters an installed plugin into the registry in one write. The person's earlier choices stay, also those stored
 * under `formerIds`, whose entries are replaced. Consent to a command only stays if the command and its files are the
 * same.
 */
export function registerInstalledPlugin(
  root: string,
  plugin: Placed,
  servers: ReadonlyMap<string, McpServerEntry>,
  formerIds: readonly string[] = [],
): void {
  const id = pluginId(plugin.name, plugin.marketplace);
  const now = new Date().toISOString();
  updatePluginRegistry(root, ({ plugins }) => {
    const previous = [id, ...formerIds].flatMap((known) => plugins[known] ?? [])[0];
    for (const former of formerIds) delete plugins[former];
    const { name, marketplace, installPath, version, adopted } = plugin;
    const consent = previous && runsTheSameFiles(previous, plugin) ? previous.servers : refusals(previous);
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

function refusals(before: PluginRegistryEntry | undefined): PluginRegistryEntry["servers"] {
  const decisions = Object.entries(before?.servers ?? {});
  return Object.fromEntries(decisions.filter(([, { enabled }]) => !enabled));
}
