import { type Dirent, readdirSync, realpathSync, statSync } from "node:fs";
import { resolve } from "node:path";
import { isWithin } from "../../files/path-containment.ts";

/** How a plugin refers to a value that the host puts in. */
export const reference = (name: string) => `\${${name}}`;

const PLUGIN_ROOT = reference("CLAUDE_PLUGIN_ROOT");
const MAX_NAMES = 512;

/** Where a path leads that a plugin names, or null when it does not exist or leads outside. `root` is a real path. */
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

/** Plugins may begin their paths with the name of their own folder. */
function withoutPluginRoot(path: string): string {
  return path.startsWith(PLUGIN_ROOT) ? path.slice(PLUGIN_ROOT.length).replace(/^[/\\]/, "") : path;
}

/** What is visible in a folder, by name; null when it cannot be read or is none. */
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
