/*
 * Turns what a person entered, a full plugin id or just a name, into one pair of plugin name and
 * marketplace, then installs the plugin from there. The work has two stages: resolving, which may
 * already register the official marketplace, and installing, which first registers a marketplace
 * that only Claude Code knows. The registry is read from `root` again after a marketplace was
 * added, so the second search for a name can find what the first did not.
 */
import { t } from "../../../shared/language/ui-language.ts";
import { installMarketplacePlugin } from "../install/installation.ts";
import { findMarketplacePlugin, marketplaceOrigin, readMarketplace } from "../install/marketplace-listing.ts";
import { addMarketplace, notRegistered, registeredMarketplace } from "../install/marketplaces.ts";
import {
  CLAUDE_CODE_MARKETPLACE,
  OFFICIAL_MARKETPLACE_NAME,
  OFFICIAL_MARKETPLACE_SOURCE,
  parsePluginId,
  pluginId,
  validPluginName,
} from "../registry/plugin-names.ts";
import { readPluginRegistry } from "../registry/registry.ts";
import {
  adoptClaudeCodePlugin,
  discoverClaudeCodeMarketplaces,
  discoverClaudeCodePlugins,
} from "./claude-code.ts";

const MAX_ID_LENGTH = 130;

/** A place from which a plugin can be installed. */
interface InstallTarget {
  name: string;
  marketplace: string;
}

/** Installs a plugin by its id, or by its name alone if that is unique; answers its id. */
export async function installPluginById(wanted: string, root: string, configDir: string): Promise<string> {
  // Trimmed before resolving, because the check for a bare name comes before `requiredPluginId`
  // does its own trimming.
  const { name, marketplace } = await resolveTarget(wanted.trim(), root, configDir);
  // This has to come before the registry check: the name stands for Claude Code's own copy, which
  // is adopted and not installed from a marketplace.
  if (marketplace === CLAUDE_CODE_MARKETPLACE) return adoptClaudeCodePlugin(name, root, configDir);
  // Full ids with an unknown marketplace have been refused by now, so this serves bare names that
  // were found in a marketplace of Claude Code.
  if (!isRegistered(marketplace, root)) await addKnownMarketplace(marketplace, root, configDir);
  return installMarketplacePlugin(name, marketplace, root);
}

export function requiredPluginId(value: string): string {
  const id = value.trim();
  // The length is tested first, so an overlong text is refused without being parsed.
  if (id.length <= MAX_ID_LENGTH && parsePluginId(id)) return id;
  throw new Error(
    t(
      'Informe o plugin como "<nome>@<marketplace>" ou "<nome>@claude-code".',
      'Provide the plugin as "<name>@<marketplace>" or "<name>@claude-code".',
    ),
  );
}

/**
 * `Object.hasOwn` keeps inherited names such as "constructor" from passing as registered
 * marketplaces.
 */
const isRegistered = (marketplace: string, root: string) =>
  Object.hasOwn(readPluginRegistry(root).marketplaces, marketplace);

async function resolveTarget(wanted: string, root: string, configDir: string): Promise<InstallTarget> {
  if (!validPluginName(wanted)) {
    // The cast holds because `requiredPluginId` has thrown if the id can't be parsed. Whether the
    // marketplace really offers the plugin is not looked up on this path.
    const target = parsePluginId(requiredPluginId(wanted)) as InstallTarget;
    const { marketplace } = target;
    if (marketplace === CLAUDE_CODE_MARKETPLACE || isRegistered(marketplace, root)) return target;
    // The official marketplace is the only one added on demand for a full id, since its source is
    // a constant here.
    if (marketplace !== OFFICIAL_MARKETPLACE_NAME) {
      throw new Error(
        t(
          `Marketplace "${marketplace}" não registrado. Adicione-o antes de instalar.`,
          `Marketplace "${marketplace}" is not registered. Add it before installing.`,
        ),
      );
    }
    await addMarketplace(OFFICIAL_MARKETPLACE_SOURCE, root);
    return target;
  }
  let candidates = candidatesFor(wanted, root, configDir);
  // The official marketplace is added only when none is registered and the name was found nowhere.
  // With any other marketplace registered, the person gets the error below instead.
  if (candidates.length === 0 && Object.keys(readPluginRegistry(root).marketplaces).length === 0) {
    await addMarketplace(OFFICIAL_MARKETPLACE_SOURCE, root);
    candidates = candidatesFor(wanted, root, configDir);
  }
  const [only, ...others] = candidates;
  if (!only) {
    throw new Error(
      t(
        `Nenhum marketplace registrado oferece o plugin "${wanted}".`,
        `No registered marketplace offers the plugin "${wanted}".`,
      ),
    );
  }
  if (others.length === 0) return only;
  // Each id in the message can be entered as it stands, which then skips the search by name.
  const ids = candidates.map(({ name, marketplace }) => pluginId(name, marketplace)).join(", ");
  throw new Error(
    t(
      `O plugin "${wanted}" existe em mais de um lugar. Escolha um: ${ids}.`,
      `The plugin "${wanted}" exists in more than one place. Choose one: ${ids}.`,
    ),
  );
}

/** In this order: registered marketplaces, Claude Code's own copy, marketplaces that only Claude Code knows. */
function candidatesFor(name: string, root: string, configDir: string): InstallTarget[] {
  const registry = readPluginRegistry(root);
  const registered = Object.keys(registry.marketplaces)
    .sort()
    .filter((marketplace) => {
      // A marketplace without a readable listing is passed over, so it doesn't end the search in
      // the others.
      const { marketplace: listing } = registeredMarketplace(marketplace, root, registry);
      return listing && findMarketplacePlugin(listing, name);
    });
  const hasCopy = discoverClaudeCodePlugins(configDir).some(
    (plugin) => plugin.name === name && plugin.installed,
  );
  const known = discoverClaudeCodeMarketplaces(configDir)
    .filter(({ name: marketplace, source, installLocation }) => {
      // A marketplace known on both sides counts once, as a registered one; otherwise its plugins
      // would look ambiguous.
      if (Object.hasOwn(registry.marketplaces, marketplace)) return false;
      const { marketplace: listing } = readMarketplace(installLocation, marketplaceOrigin(source));
      return listing && findMarketplacePlugin(listing, name);
    })
    .map((marketplace) => marketplace.name);
  const places = [...registered, ...(hasCopy ? [CLAUDE_CODE_MARKETPLACE] : []), ...known];
  // Repeated names are dropped, since two equal places would make `resolveTarget` ask for a choice
  // between identical ids.
  return [...new Set(places)].map((marketplace) => ({ name, marketplace }));
}

/** Registers a marketplace with the source that Claude Code has for it. */
async function addKnownMarketplace(name: string, root: string, configDir: string): Promise<void> {
  const known = discoverClaudeCodeMarketplaces(configDir).find((marketplace) => marketplace.name === name);
  if (!known?.source) throw notRegistered(name);
  // The name comes from the marketplace that was added. If it differs from the one searched for,
  // installing under the old name would look in the wrong place, so the installation stops here.
  const added = await addMarketplace(known.source, root);
  if (added === name) return;
  throw new Error(
    t(
      `O marketplace adicionado chama-se "${added}", não "${name}".`,
      `The added marketplace is named "${added}", not "${name}".`,
    ),
  );
}
