import { randomUUID } from "node:crypto";
import { closeSync, fchmodSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { open } from "node:fs/promises";
import { basename, dirname, join } from "node:path";

/**
 * Replaces a file whole, readable by its owner alone. Throws when that fails and leaves the old file. The folder must
 * exist.
 */
export function writePrivateFile(file: string, text: string, temporary = temporaryFor(file)): void {
  const descriptor = openSync(temporary, "wx", 0o600);
  try {
    try {
      // The process's umask may have removed rights.
      fchmodSync(descriptor, 0o600);
      writeFileSync(descriptor, text);
      // Otherwise the new name could reach the disk before the text, and a power failure would leave an empty file.
      fsyncSync(descriptor);
    } finally {
      closeSync(descriptor);
    }
    renameSync(temporary, file);
    if (process.platform !== "win32") flushFolderSoon(dirname(file));
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

/** Temporary files with such names that a killed process leaves are removed at the next start. */
export const temporaryFor = (file: string) =>
  join(dirname(file), `.${basename(file)}.${process.pid}.${randomUUID()}.tmp`);

/** Several files are often replaced one after the other; their new names reach the disk together. */
const FOLDER_DELAY_MS = 50;
const dueFolders = new Map<string, NodeJS.Timeout>();

function flushFolderSoon(folder: string): void {
  if (dueFolders.has(folder)) return;
  if (dueFolders.size === 0) process.once("exit", flushDueFolders);
  const flush = () => {
    dueFolders.delete(folder);
    if (dueFolders.size === 0) process.off("exit", flushDueFolders);
    flushFile(folder, "r");
  };
  dueFolders.set(folder, setTimeout(flush, FOLDER_DELAY_MS).unref());
}

function flushDueFolders(): void {
  for (const folder of dueFolders.keys()) {
    try {
      const descriptor = openSync(folder, "r");
      fsyncSync(descriptor);
      closeSync(descriptor);
    } catch {
      // The folder is gone, or its drive flushes no folders.
    }
  }
}

/** The files being flushed, and whether they were written again meanwhile. */
const flushing = new Map<string, boolean>();

/**
 * Flushes a file to the disk in the background, so that its content survives a power failure, whichever process wrote
 * it.
 */
export function flushFile(path: string, flags: "r" | "r+" = "r+"): void {
  const isBusy = flushing.has(path);
  flushing.set(path, isBusy);
  if (isBusy) return;
  void flushed(path, flags).then(() => {
    const isDue = flushing.get(path);
    flushing.delete(path);
    if (isDue) flushFile(path, flags);
  });
}

/** Waits until a file's content is on the disk. */
export async function flushed(path: string, flags: "r" | "r+" = "r+"): Promise<void> {
  try {
    const file = await open(path, flags);
    await file.sync().finally(() => file.close());
  } catch {
    // The file is gone, or its drive can't flush it.
  }
}
