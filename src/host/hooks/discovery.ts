/*
 * Collects the lifecycle hooks of the enabled plugins in the registry and ties each one to the
 * plugin's files by digests. The result for a state folder is kept together with the paths that
 * were looked at, so repeated calls can reuse it. The workspace is identified afterwards and
 * outside that cache, and only if there are hooks. A plugin that fails costs its own hooks and
 * adds a diagnostic, while the others still count.
 */
import { realpathSync, statSync } from "node:fs";
import { join } from "node:path";
import { getLanguage, t } from "../../shared/language/ui-language.ts";
import { RecentReadings, SeenPaths } from "../files/seen-paths.ts";
import { MANIFEST_FILES, readPluginManifest } from "../plugins/package/manifest.ts";
import { pluginsFile } from "../plugins/registry/plugin-folders.ts";
import {
  type PluginRegistryEntry,
  readPluginRegistry,
  sortedPluginEntries,
} from "../plugins/registry/registry.ts";
import { storeRoot } from "../state/state-directory.ts";
import { inspectHookDeclarations } from "./declarations.ts";
import { digest, hookPluginContentDigest, hookWorkspaceIdentity } from "./digests.ts";
import { type HookDeclaration, MAX_LIFECYCLE_HOOKS } from "./hook-declaration.ts";

/** A hook, tied to the exact files of its plugin. */
export interface LifecycleHookDefinition extends HookDeclaration {
  pluginId: string;
  pluginRoot: string;
  /**
   * Covers the plugin's whole folder, so it is the same for all hooks of one plugin.
   */
  contentDigest: string;
  /** Changes whenever the plugin or the declaration changes. */
  declarationDigest: string;
}

/** The hooks for a folder at one moment. Without any, the folder is not identified. */
export interface LifecycleHookSnapshot {
  /**
   * The real path when there are hooks, otherwise the path as the caller gave it.
   */
  readonly workspaceRoot: string;
  readonly workspaceIdentity: string;
  readonly hooks: readonly LifecycleHookDefinition[];
  readonly diagnostics: readonly string[];
}

interface EnabledHooks {
  hooks: LifecycleHookDefinition[];
  diagnostics: string[];
}

/** While a hook runs this is read four times a second, mostly without a change. */
const recent = new RecentReadings<EnabledHooks>(4);

/** The hooks of all enabled plugins for a folder. Never throws if the state folder exists. */
export function discoverLifecycleHooks(workspaceRoot: string, root = storeRoot()): LifecycleHookSnapshot {
  const none = { workspaceRoot, workspaceIdentity: "", hooks: [] };
  // Declared outside the try, so that the plugins' diagnostics survive when identifying the
  // workspace fails after them.
  let diagnostics: string[] = [];
  try {
    const found = enabledHooks(root);
    diagnostics = found.diagnostics;
    if (found.hooks.length === 0) return { ...none, diagnostics };
    return { ...hookWorkspaceIdentity(workspaceRoot), ...found };
  } catch {
    const unavailable = t(
      "A descoberta de hooks de ciclo de vida está indisponível.",
      "Lifecycle hook discovery is unavailable.",
    );
    return { ...none, diagnostics: [...diagnostics, unavailable] };
  }
}

function enabledHooks(root: string): EnabledHooks {
  // The language belongs to the key because the kept diagnostics are already translated.
  const key = `${getLanguage()} ${root}`;
  const known = recent.recall(key);
  if (known) return known;
  const seen = new SeenPaths();
  const hooks: LifecycleHookDefinition[] = [];
  const diagnostics: string[] = [];
  seen.see(pluginsFile(root));
  for (const [id, plugin] of sortedPluginEntries(readPluginRegistry(root))) {
    if (!plugin.enabled) continue;
    // Disabled plugins are skipped first, so this is reported only when an enabled plugin is
    // really left out.
    if (hooks.length >= MAX_LIFECYCLE_HOOKS) {
      diagnostics.push(
        t("Limite de hooks de ciclo de vida atingido.", "Lifecycle hook count limit reached."),
      );
      break;
    }
    const refuse = (diagnostic: string) => void diagnostics.push(`${id}: ${diagnostic}`);
    try {
      // The push happens after hooksOf has returned, so a plugin that throws halfway contributes
      // no hooks at all. With 10 hooks already found, the next plugin can add 6.
      hooks.push(...hooksOf(id, plugin, seen, refuse).slice(0, MAX_LIFECYCLE_HOOKS - hooks.length));
    } catch {
      refuse(
        t(
          "os arquivos de hooks estão indisponíveis, são inseguros ou excedem os limites.",
          "lifecycle hook files are unavailable, unsafe or exceed limits.",
        ),
      );
    }
  }
  const found = { hooks, diagnostics };
  // Reached only if the registry could be read; an error from there leaves nothing behind in the
  // cache.
  recent.keep(key, seen, found);
  return found;
}

function hooksOf(
  pluginId: string,
  plugin: PluginRegistryEntry,
  seen: SeenPaths,
  refuse: (diagnostic: string) => void,
): LifecycleHookDefinition[] {
  // The path is recorded before it is resolved, since resolving throws when the folder is gone,
  // and the result without this plugin is kept as well.
  seen.see(plugin.installPath);
  const pluginRoot = realpathSync(plugin.installPath);
  // All possible manifest places are recorded, not just the one that is used, because a file that
  // appears in another place could change which one is read.
  for (const path of MANIFEST_FILES) seen.see(join(pluginRoot, path));
  const { manifest } = readPluginManifest(pluginRoot);
  // A folder that now holds a plugin of another name yields no hooks, and no diagnostic either.
  if (manifest?.name !== plugin.name) return [];
  const { hooks, diagnostics } = inspectHookDeclarations(pluginRoot, manifest.hooks, seen);
  diagnostics.forEach(refuse);
  // A plugin without hooks is not read any further.
  if (hooks.length === 0) return [];
  const contentDigest = hookPluginContentDigest(pluginRoot, seen);
  // Device and inode tell apart a folder that was replaced by another with equal content at the
  // same path.
  const { dev, ino } = statSync(pluginRoot);
  const { version, installedAt, lastUpdated } = plugin;
  // The digest is taken from this text, so adding, removing or reordering a member changes the
  // declarationDigest of every hook.
  const revision = JSON.stringify([
    ...[pluginId, pluginRoot, dev, ino, version, installedAt, lastUpdated, contentDigest],
  ]);
  return hooks.map((declaration) => {
    const { id, event, command, timeoutMs, maxOutputBytes, source } = declaration;
    // Members are picked by name to fix their order for the digest. The id is still the one
    // without the plugin's prefix; the plugin's id enters through the revision.
    const declared = { id, event, command, timeoutMs, maxOutputBytes, source };
    return {
      ...declared,
      id: `${pluginId}:${id}`,
      ...{ pluginId, pluginRoot, contentDigest },
      declarationDigest: digest(JSON.stringify([revision, declared])),
    };
  });
}
