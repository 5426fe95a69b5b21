/*
 * Copies a plugin's folder under limits on entries and size. A filter checks each entry before it
 * is copied and stops the copy by throwing; a second pass then looks for links in the result.
 * After any failure the target is removed, so callers get a whole copy or none.
 */
import { lstatSync } from "node:fs";
import { cp, readdir, rm } from "node:fs/promises";
import { basename } from "node:path";
import { t } from "../../../shared/language/ui-language.ts";

const MEGABYTE = 1_048_576;
export const INSTALLED_LIMITS = { entries: 5000, bytes: 64 * MEGABYTE };

/** Copies a plugin's folder without its git data to a place that does not exist yet. Links are refused. */
export async function copyPluginTree(
  source: string,
  target: string,
  limits = INSTALLED_LIMITS,
): Promise<void> {
  let entries = 0;
  let bytes = 0;
  const filter = (path: string) => {
    // `lstatSync` describes a link itself, where `statSync` would describe its target and hide the
    // link.
    const stats = lstatSync(path);
    if (stats.isSymbolicLink()) throw linksRefused();
    if (stats.isDirectory() && basename(path) === ".git") return false;
    entries += 1;
    if (stats.isFile()) bytes += stats.size;
    // Folders count as entries too, the source folder included. Exactly 5000 entries still pass.
    if (entries > limits.entries || bytes > limits.bytes) throw tooLarge(limits);
    return true;
  };
  try {
    await cp(source, target, { recursive: true, force: false, errorOnExist: true, filter });
    // The source may have changed during the copy, so the copy is checked.
    const copied = await readdir(target, { recursive: true, withFileTypes: true });
    if (copied.some((entry) => entry.isSymbolicLink())) throw linksRefused();
  } catch (error) {
    // This deletes everything at `target`, so it must be a place that the caller doesn't use yet.
    await rm(target, { recursive: true, force: true });
    throw error;
  }
}

const linksRefused = () =>
  new Error(
    t(
      "O plugin contém links simbólicos e não pode ser instalado.",
      "The plugin contains symbolic links and cannot be installed.",
    ),
  );

function tooLarge({ entries, bytes }: typeof INSTALLED_LIMITS): Error {
  const megabytes = Math.ceil(bytes / MEGABYTE);
  return new Error(
    t(
      `O plugin passa do limite de ${entries} arquivos ou ${megabytes} MB.`,
      `The plugin exceeds the limit of ${entries} files or ${megabytes} MB.`,
    ),
  );
}
