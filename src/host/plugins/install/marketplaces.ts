/*
 * Adds, updates, removes and reads marketplaces, each of which is a git clone in one shared folder
 * plus an entry in the plugin registry. Adding clones into a staging folder first, because the
 * name is only known once the listing there has been read; then the folder moves to its place and
 * the entry is stored. Later operations start from the stored entry and accept its folder only if
 * it lies among the clones, so a changed entry leads neither git nor a deletion elsewhere.
 */
import { existsSync, renameSync, rmSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join, resolve } from "node:path";
import { t } from "../../../shared/language/ui-language.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";
import { canonicalPath, isBelow } from "../../files/path-containment.ts";
import { stagingPlace } from "../../files/staging-folder.ts";
import { ensureDir } from "../../state/state-directory.ts";
import { marketplacesDir } from "../registry/plugin-folders.ts";
import { OFFICIAL_MARKETPLACE_NAME, OFFICIAL_MARKETPLACE_SOURCE } from "../registry/plugin-names.ts";
import {
  type MarketplaceRegistryEntry,
  type PluginRegistry,
  readPluginRegistry,
  updatePluginRegistry,
} from "../registry/registry.ts";
import { gitClone, gitUpdate } from "./git-clone.ts";
import {
  isOfficialSource,
  type MarketplaceRead,
  marketplaceOrigin,
  normalizeMarketplaceSource,
  readMarketplace,
} from "./marketplace-listing.ts";

/** Clones a marketplace and registers it under the name that it gives itself. */
export async function addMarketplace(source: string, root: string): Promise<string> {
  const normalized = normalizeMarketplaceSource(source);
  if (!normalized) {
    throw new Error(
      t(
        'Informe um marketplace como "owner/repo", uma URL https ou um caminho local absoluto.',
        'Provide a marketplace as "owner/repo", an https URL or an absolute local path.',
      ),
    );
  }
  const { url, display } = normalized;
  const clones = ensureDir(marketplacesDir(root));
  // The staging folder lies beside the final clones, because a rename works only within one file
  // system.
  const staging = stagingPlace(clones, ".staging-");
  try {
    await gitClone(url, staging);
    const read = readMarketplace(staging, marketplaceOrigin(display));
    if (!read.marketplace) throw new Error(read.error);
    const { name, skipped, skippedReasons } = read.marketplace;
    // This comes before the registration, so a refused name leaves neither a folder nor an entry
    // behind.
    assertOwnName(name, display);
    if (skipped > 0) {
      log("plugins", `marketplace ${name}: ${skipped} entries skipped (${skippedReasons.join("; ")})`);
    }
    register(name, display, staging, join(clones, name), root);
    return name;
  } finally {
    // After a successful move there is nothing at this path, and `force` keeps that from being an
    // error. After a failure this removes whatever was cloned.
    await rm(staging, { recursive: true, force: true });
  }
}

/** People install by name what the official marketplace offers. On this machine there may be a copy of it. */
function assertOwnName(name: string, source: string): void {
  if (name !== OFFICIAL_MARKETPLACE_NAME || isOfficialSource(source)) return;
  // A local source may use the official name; a remote one may only if it is the official source
  // itself.
  if (marketplaceOrigin(source) === "local") return;
  throw new Error(
    t(
      `Só o marketplace oficial (${OFFICIAL_MARKETPLACE_SOURCE}) pode se chamar "${name}".`,
      `Only the official marketplace (${OFFICIAL_MARKETPLACE_SOURCE}) may be named "${name}".`,
    ),
  );
}

/** Moves the clone to its place and stores its entry, both or neither. */
function register(
  name: string,
  source: string,
  staging: string,
  installLocation: string,
  root: string,
): void {
  // Tells the catch block whether the folder at `installLocation` came from this call. For a name
  // that is already registered the callback throws before the move, and the clone there belongs to
  // the existing entry and must stay.
  let isPlaced = false;
  try {
    updatePluginRegistry(root, ({ marketplaces }) => {
      if (Object.hasOwn(marketplaces, name)) {
        throw new Error(
          t(
            `O marketplace "${name}" já está registrado.`,
            `The marketplace "${name}" is already registered.`,
          ),
        );
      }
      // A folder without an entry is left from an installation that was interrupted.
      rmSync(installLocation, { recursive: true, force: true });
      renameSync(staging, installLocation);
      isPlaced = true;
      marketplaces[name] = { source, installLocation, lastUpdated: new Date().toISOString() };
    });
  } catch (error) {
    // Reached with true when a step after the move fails, such as storing the registry. Without
    // this the clone would stay with no entry.
    if (isPlaced) rmSync(installLocation, { recursive: true, force: true });
    throw error;
  }
}

/** Updates a marketplace's clone. Plugins installed from it don't change. */
export async function updateMarketplace(name: string, root: string): Promise<void> {
  const location = marketplaceLocation(registered(name, root), root);
  if (!location) {
    throw new Error(
      t(
        `O clone do marketplace "${name}" não está mais disponível. Remova-o e adicione de novo.`,
        `The clone of marketplace "${name}" is no longer available. Remove it and add it again.`,
      ),
    );
  }
  await gitUpdate(location);
  // The entry is looked up again in the current registry, since the marketplace may have been
  // removed while git was running. It is then not created anew.
  updatePluginRegistry(root, ({ marketplaces }) => {
    const entry = Object.hasOwn(marketplaces, name) ? marketplaces[name] : undefined;
    if (!entry) return false;
    entry.lastUpdated = new Date().toISOString();
    return true;
  });
}

/** Removes a marketplace. Plugins installed from it stay. */
export function removeMarketplace(name: string, root: string): void {
  // The location comes from the entry, so it must be worked out before the entry is deleted. It is
  // null for a folder outside of the clones, and then only the entry goes.
  const location = marketplaceLocation(registered(name, root), root);
  updatePluginRegistry(root, ({ marketplaces }) => delete marketplaces[name]);
  if (!location) return;
  try {
    rmSync(location, { recursive: true, force: true });
  } catch (error) {
    // The entry is already gone, so a failed deletion is only logged. Adding a marketplace of the
    // same name later clears the folder.
    log("plugins", "could not remove a marketplace clone:", errorMessage(error));
  }
}

/** The listing in a registered marketplace's clone. */
export function registeredMarketplace(
  name: string,
  root: string,
  registry: PluginRegistry = readPluginRegistry(root),
): MarketplaceRead {
  // `Object.hasOwn` keeps a name such as "constructor" from finding something inherited from the
  // prototype. Unlike `registered`, this reports an unknown name in the result and doesn't throw.
  const entry = Object.hasOwn(registry.marketplaces, name) ? registry.marketplaces[name] : undefined;
  if (!entry) return { marketplace: null, error: notRegistered(name).message };
  const location = marketplaceLocation(entry, root);
  if (location) return readMarketplace(location, marketplaceOrigin(entry.source));
  return {
    marketplace: null,
    error: t("O clone do marketplace não está disponível.", "The marketplace clone is not available."),
  };
}

/** The clone's folder, or null when it is gone or not where our clones are. */
export function marketplaceLocation(
  { installLocation }: MarketplaceRegistryEntry,
  root: string,
): string | null {
  // Both paths are made canonical before they are compared, so that two spellings of one folder
  // don't count as different places.
  const clones = canonicalPath(marketplacesDir(root));
  const location = canonicalPath(resolve(installLocation));
  return isBelow(clones, location) && existsSync(location) ? location : null;
}

export const notRegistered = (name: string) =>
  new Error(t(`Marketplace "${name}" não registrado.`, `Marketplace "${name}" is not registered.`));

function registered(name: string, root: string): MarketplaceRegistryEntry {
  const { marketplaces } = readPluginRegistry(root);
  const entry = Object.hasOwn(marketplaces, name) ? marketplaces[name] : undefined;
  if (!entry) throw notRegistered(name);
  return entry;
}
