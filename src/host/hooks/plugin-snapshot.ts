import { chmodSync, lstatSync, mkdirSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { pluginTree } from "./digests.ts";

/** Copies a plugin, with the rights of its files, into a folder that stands and is empty. */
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
  // Last, since a folder may not be open for writing.
  for (const [path, mode] of folders.reverse()) chmodSync(path, mode);
}

/** Whatever a hook did to the rights in it, the folder goes. */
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
