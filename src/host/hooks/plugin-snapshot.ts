import { chmodSync, lstatSync, mkdirSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { pluginTree } from "./digests.ts";

/** Copies a plugin, with its files' modes, into an existing empty folder. */
export function copyPluginSnapshot(source: string, destination: string): void {
  const folders: [path: string, mode: number][] = [];
  for (const { inside, mode, bytes } of pluginTree(source)) {
    const path = join(destination, inside);
    if (bytes) {
      writeFileSync(path, bytes, { flag: "wx", mode: 0o600 });
      chmodSync(path, mode & 0o7777);
    } else {
      mkdirSync(path, { mode: 0o700 });
      folders.push([path, mode & 0o7777]);
    }
  }
  // Set at the end, since some folders may be read-only.
  for (const [path, mode] of folders.reverse()) chmodSync(path, mode);
}

/** Removes a hook's temporary folder, even if the hook has taken away rights in it. */
export function removeTemporaryDirectory(path: string): void {
  if (!lstatSync(path, { throwIfNoEntry: false })) return;
  openFolders(path);
  rmSync(path, { recursive: true, force: true });
}

function openFolders(folder: string): void {
  chmodSync(folder, 0o700);
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    if (entry.isDirectory()) openFolders(join(folder, entry.name));
  }
}
