import { opendirSync } from "node:fs";
import { readBoundedFile } from "../files/bounded-read.ts";

/** The names in a folder, sorted. Throws when there are more than `maximum`. */
export function hookDirectoryNames(directory: string, maximum: number): string[] {
  const names: string[] = [];
  const folder = opendirSync(directory);
  try {
    for (let entry = folder.readSync(); entry; entry = folder.readSync()) {
      names.push(entry.name);
      if (names.length > maximum) throw new Error("Plugin hook file limit exceeded");
    }
  } finally {
    folder.closeSync();
  }
  return names.sort();
}

/**
 * Reads a regular file that has no second name (hard link). Throws for others, and when the file is too large or
 * grows.
 */
export function readHookFile(file: string, maximum: number): Buffer {
  const isOwn = ({ size, nlink }: { size: number; nlink: number }) => size <= maximum && nlink === 1;
  const bytes = readBoundedFile(file, isOwn, { followLinks: false });
  if (bytes) return bytes;
  throw new Error("Invalid hook file");
}
