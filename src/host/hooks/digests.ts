import { createHash } from "node:crypto";
import { lstatSync, realpathSync, statSync } from "node:fs";
import { join, relative } from "node:path";
import type { SeenPaths } from "../files/seen-paths.ts";
import { hookDirectoryNames, readHookFile } from "./hook-files.ts";

// A person's consent to a plugin's files is stored by digests that depend on these limits, so they must never change.

const PLUGIN_TREE_LIMITS = {
  entries: 2048,
  fileBytes: 8 * 1024 * 1024,
  bytes: 32 * 1024 * 1024,
};

export const digest = (text: string) => createHash("sha256").update(text).digest("hex");

/** Identifies the folder itself, so that another one at the same path is not taken for it. */
export function hookWorkspaceIdentity(folder: string): { workspaceRoot: string; workspaceIdentity: string } {
  const workspaceRoot = realpathSync(folder);
  const stats = statSync(workspaceRoot);
  if (!stats.isDirectory()) throw new Error("Hook workspace is not a directory");
  const { dev, ino } = stats;
  return { workspaceRoot, workspaceIdentity: digest(JSON.stringify([workspaceRoot, dev, ino])) };
}

/** Covers every name, mode and byte of a plugin. Throws for links, special files, and beyond a limit. */
export function hookPluginContentDigest(pluginRoot: string, seen?: SeenPaths): string {
  const content = createHash("sha256");
  for (const { inside, mode, bytes } of pluginTree(pluginRoot, seen)) {
    content.update(JSON.stringify([inside, mode]));
    if (bytes) content.update(`${bytes.length}:`).update(bytes);
  }
  return content.digest("hex");
}

interface TreeEntry {
  path: string;
  /** Relative to the plugin. */
  inside: string;
  /** Includes the type of the entry. */
  mode: number;
  /** Absent for a folder. */
  bytes?: Buffer;
}

/** Everything in a plugin's folder; each folder comes before its content. */
export function* pluginTree(
  pluginRoot: string,
  seen?: SeenPaths,
  limits = PLUGIN_TREE_LIMITS,
): Generator<TreeEntry> {
  const { entries, fileBytes, bytes: allBytes } = limits;
  const folders = [pluginRoot];
  let count = 0;
  let size = 0;
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    seen?.see(folder);
    for (const name of hookDirectoryNames(folder, entries - count)) {
      count += 1;
      const path = join(folder, name);
      const inside = relative(pluginRoot, path);
      const stats = lstatSync(path);
      const { mode } = stats;
      if (stats.isSymbolicLink()) throw new Error("Plugin hooks cannot use symlinked files");
      if (stats.isDirectory()) {
        folders.push(path);
        yield { path, inside, mode };
        continue;
      }
      if (!stats.isFile()) throw new Error("Plugin hooks require regular files");
      if (stats.size > fileBytes || size + stats.size > allBytes) {
        throw new Error("Plugin hook content limit exceeded");
      }
      seen?.see(path);
      const bytes = readHookFile(path, Math.min(fileBytes, allBytes - size));
      size += bytes.length;
      yield { path, inside, mode, bytes };
    }
  }
}
