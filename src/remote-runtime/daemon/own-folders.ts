import { chmodSync, lstatSync, mkdirSync, mkdtempSync, readlinkSync, rmSync, symlinkSync } from "node:fs";
import { hostname } from "node:os";
import { join } from "node:path";

/**
 * Closes the folder to other users; files that the agent writes in the project get the person's usual rights. False
 * when another user has created the folder, who could then read everything in it.
 */
export function claimFolder(folder: string): boolean {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
  } catch {
    // Something else stands there.
    return false;
  }
  const status = lstatSync(folder);
  if (!status.isDirectory() || (process.getuid && status.uid !== process.getuid())) return false;
  chmodSync(folder, 0o700);
  return true;
}

/**
 * The folder for the sockets of this user's daemons. Anybody can take the usual name first, since it stands in the
 * temporary directory. Then it is one with a random name, to which a link in the store leads.
 */
export function socketFolder(usual: string, store: string): string {
  // Several machines may share the store.
  const link = join(store, `sockets-${hostname()}`);
  const linked = targetOf(link);
  const known = [linked, usual].find((folder) => folder !== undefined && claimFolder(folder));
  if (known !== undefined) return known;
  const other = mkdtempSync(`${usual}-`);
  if (linked !== undefined) rmSync(link, { force: true });
  try {
    symlinkSync(other, link);
    return other;
  } catch (error) {
    rmSync(other, { recursive: true });
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    // Another connection was faster.
    return socketFolder(usual, store);
  }
}

function targetOf(link: string): string | undefined {
  try {
    return readlinkSync(link);
  } catch {
    return undefined;
  }
}
