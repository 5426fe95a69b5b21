import { type Dirent, readdirSync, realpathSync, statSync } from "node:fs";
import { resolve } from "node:path";
import { isWithin } from "../../files/path-containment.ts";

/** The text with which a plugin refers to a value from the host. */
export const reference = (name: string) => `\${${name}}`;

const PLUGIN_ROOT = reference("CLAUDE_PLUGIN_ROOT");
const MAX_NAMES = 512;

/**
 * The real path that a plugin's path leads to, or null when it does not exist or is outside of the plugin. `root` is
 * a real path.
 */
export function containedPath(root: string, path: string): string | null {
  const named = withoutPluginRoot(path);
  if (named.includes("\0")) return null;
  try {
    const real = realpathSync.native(resolve(root, named));
    return isWithin(root, real) ? real : null;
  } catch {
    return null;
  }
}

/** Plugins may begin paths with a reference to their own folder. */
function withoutPluginRoot(path: string): string {
  return path.startsWith(PLUGIN_ROOT) ? path.slice(PLUGIN_ROOT.length).replace(/^[/\\]/, "") : path;
}

/** The visible entries of a folder, sorted by name; null when it can't be read. */
export function boundedEntries(folder: string): Dirent[] | null {
  try {
    return readdirSync(folder, { withFileTypes: true })
      .filter(({ name }) => !name.startsWith("."))
      .sort((a, b) => (a.name < b.name ? -1 : 1))
      .slice(0, MAX_NAMES);
  } catch {
    return null;
  }
}

export const boundedNames = (folder: string) => (boundedEntries(folder) ?? []).map(({ name }) => name);

/** Links are followed. */
export function isFile(path: string): boolean {
  try {
    return statSync(path, { throwIfNoEntry: false })?.isFile() === true;
  } catch {
    return false;
  }
}
