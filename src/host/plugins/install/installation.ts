import { randomUUID } from "node:crypto";
import { existsSync, readdirSync, realpathSync, renameSync, rmSync } from "node:fs";
import { rm } from "node:fs/promises";
import { basename, dirname, join, relative, sep } from "node:path";
import { t } from "../../../shared/language/ui-language.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import {
  clearPluginVariables,
  readPluginVariables,
  setPluginVariables,
} from "../../connectors/servers/credentials-file.ts";
import { log } from "../../diagnostics/log.ts";
import { stagingPlace } from "../../files/staging-folder.ts";
import { ensureDir } from "../../state/state-directory.ts";
import { inspectPlugin, type PluginInspection } from "../package/inspection.ts";
import type { PluginManifest } from "../package/manifest.ts";
import { pluginCacheDir, pluginStagingDir } from "../registry/plugin-folders.ts";
import { pluginId, validPluginName, validPluginVersion } from "../registry/plugin-names.ts";
import { type PluginRegistryEntry, readPluginRegistry, updatePluginRegistry } from "../registry/registry.ts";
import {
  claimedHarnessNames,
  forgetServerState,
  moveServerState,
  pluginServerNames,
} from "./connector-state.ts";
import { fetchPlugin } from "./fetch-plugin.ts";
import { findMarketplacePlugin, type Marketplace } from "./marketplace-listing.ts";
import { marketplaceLocation, notRegistered, registeredMarketplace } from "./marketplaces.ts";
import { registerInstalledPlugin } from "./registration.ts";

/**
 * Installs or updates a plugin from a registered marketplace and answers its id. The old copy stays untouched until
 * the registry names the new one.
 */
export async function installMarketplacePlugin(
  name: string,
  marketplace: string,
  root: string,
): Promise<string> {
  const registry = readPluginRegistry(root);
  const read = registeredMarketplace(marketplace, root, registry);
  const entry = registry.marketplaces[marketplace];
  const location = entry && marketplaceLocation(entry, root);
  if (!read.marketplace || !location) {
    throw "error" in read ? new Error(read.error) : notRegistered(marketplace);
  }
  const listing = read.marketplace;
  const listed = findMarketplacePlugin(listing, name);
  if (!listed) {
    throw new Error(
      t(
        `O plugin "${name}" não existe no marketplace "${marketplace}".`,
        `Plugin "${name}" does not exist in marketplace "${marketplace}".`,
      ),
    );
  }
  const id = pluginId(listed.name, marketplace);
  const renamed = renamedPlugins(listing, listed.name, marketplace, registry.plugins, root);
  const staging = ensureDir(stagingPlace(ensureDir(pluginStagingDir(root))));
  try {
    const copy = join(staging, "plugin");
    const commit = (await fetchPlugin(listed.source, location, staging, copy))?.slice(0, 12);
    const { manifest, servers } = soundPlugin(inspectPlugin(copy), listed.name);
    const wanted = manifest.version ?? listed.version ?? commit ?? "local";
    const version = validPluginVersion(wanted) ? wanted : (commit ?? "local");

    const versions = ensureDir(join(pluginCacheDir(root), marketplace, listed.name));
    const installPath = place(copy, versions, version);
    try {
      const plugin = { name: listed.name, marketplace, installPath, version };
      registerInstalledPlugin(root, plugin, servers, [...renamed.keys()]);
    } catch (error) {
      rmSync(installPath, { recursive: true, force: true });
      throw error;
    }
    pruneOtherVersions(versions, installPath);
  } finally {
    await rm(staging, { recursive: true, force: true });
  }
  for (const [formerId, former] of renamed) migrateRenamedPlugin(formerId, former, id, root);
  return id;
}

export function uninstallPlugin(id: string, root: string): void {
  const entry = installedEntry(id, root);
  const claimed = claimedHarnessNames(root, [id]);
  for (const { harnessName } of pluginServerNames(id, entry, root)) {
    if (!claimed.has(harnessName)) forgetServerState(harnessName, root);
  }
  updatePluginRegistry(root, ({ plugins }) => delete plugins[id]);
  clearPluginVariables(id, root);
  removeInstalledCopy(entry, root);
}

export function installedEntry(id: string, root: string): PluginRegistryEntry {
  const { plugins } = readPluginRegistry(root);
  const entry = Object.hasOwn(plugins, id) ? plugins[id] : undefined;
  if (entry) return entry;
  throw new Error(t(`O plugin "${id}" não está instalado.`, `Plugin "${id}" is not installed.`));
}

/** The inspected plugin, if it is usable and has the expected name; throws otherwise. */
function soundPlugin(
  { manifest, error, ...contents }: PluginInspection,
  name: string,
): PluginInspection & { manifest: PluginManifest } {
  if (!manifest) {
    throw new Error(error ?? t("O manifesto do plugin é inválido.", "The plugin manifest is invalid."));
  }
  if (manifest.name !== name) {
    throw new Error(
      t(
        `O manifesto declara o nome "${manifest.name}", mas o marketplace lista "${name}".`,
        `The manifest declares the name "${manifest.name}" but the marketplace lists "${name}".`,
      ),
    );
  }
  return { ...contents, manifest };
}

/**
 * Moves the copy to its final folder. An existing folder of the same version may be in use, so it is not replaced.
 */
function place(copy: string, versions: string, version: string): string {
  const usual = join(versions, version);
  const target = existsSync(usual) ? `${usual}.${randomUUID().slice(0, 8)}` : usual;
  renameSync(copy, target);
  return realpathSync(target);
}

function pruneOtherVersions(versions: string, installPath: string): void {
  try {
    for (const name of readdirSync(versions)) {
      if (name !== basename(installPath)) rmSync(join(versions, name), { recursive: true, force: true });
    }
  } catch (error) {
    log("plugins", "could not prune old plugin versions:", errorMessage(error));
  }
}

interface Renamed {
  entry: PluginRegistryEntry;
  servers: ReturnType<typeof pluginServerNames>;
}

/** Installed plugins that the marketplace has renamed to this one, by id. */
function renamedPlugins(
  { renames }: Marketplace,
  name: string,
  marketplace: string,
  plugins: Readonly<Record<string, PluginRegistryEntry>>,
  root: string,
): Map<string, Renamed> {
  const formerNames = [...renames].filter(
    ([former, current]) => current === name && former !== name && validPluginName(former),
  );
  const found = formerNames.flatMap(([former]): [string, Renamed][] => {
    const id = pluginId(former, marketplace);
    const entry = Object.hasOwn(plugins, id) ? plugins[id] : undefined;
    return entry ? [[id, { entry, servers: pluginServerNames(id, entry, root) }]] : [];
  });
  return new Map(found.sort(([a], [b]) => a.localeCompare(b)));
}

/** Moves the person's values for the old plugin and its connectors to the new one. */
function migrateRenamedPlugin(formerId: string, former: Renamed, id: string, root: string): void {
  const variables = { ...readPluginVariables(formerId, root), ...readPluginVariables(id, root) };
  if (Object.keys(variables).length > 0) setPluginVariables(id, variables, root);
  clearPluginVariables(formerId, root);
  const claimed = claimedHarnessNames(root, [formerId, id]);
  const servers = pluginServerNames(id, installedEntry(id, root), root);
  for (const { server, harnessName: from } of former.servers) {
    if (claimed.has(from)) continue;
    const to = servers.find((declared) => declared.server === server)?.harnessName;
    if (to === from) continue;
    if (to === undefined || claimed.has(to)) forgetServerState(from, root);
    else moveServerState(from, to, root);
  }
  removeInstalledCopy(former.entry, root);
}

/** Deletes the files only when they are in our own folder. */
function removeInstalledCopy({ installPath, adopted }: PluginRegistryEntry, root: string): void {
  if (adopted) return;
  try {
    if (!existsSync(installPath)) return;
    const cache = realpathSync(pluginCacheDir(root));
    const copy = realpathSync(installPath);
    const steps = relative(cache, copy).split(sep);
    if (steps[0] === "" || steps[0] === "..") return;
    rmSync(steps.length === 3 ? dirname(copy) : copy, { recursive: true, force: true });
  } catch (error) {
    log("plugins", "could not remove a plugin copy:", errorMessage(error));
  }
}
