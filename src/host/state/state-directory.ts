import {
  accessSync,
  chmodSync,
  constants,
  existsSync,
  mkdirSync,
  readdirSync,
  rmSync,
  statfsSync,
  statSync,
} from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { stateDirName } from "../../shared/brand/brand-record.ts";
import { diskFullMessage, errorMessage, readOnlyDiskMessage } from "../../shared/text/error-message.ts";
import { log } from "../diagnostics/log.ts";
import { isRunning } from "./running-process.ts";

/** The folder that the person has named for all stored state; "" for the usual one. */
export function namedStoreRoot(): string {
  const named = (process.env.VORQ_STORE_ROOT ?? "").trim();
  return named.startsWith("~") ? join(homedir(), named.slice(1)) : named;
}

/** The folder for all stored state. Call this at every use: it creates the folder again if it was deleted. */
export const storeRoot = () => ensureDir(namedStoreRoot() || join(homedir(), stateDirName()));

export const settingsFile = () => join(storeRoot(), "settings.json");
export const recentDirsFile = () => join(storeRoot(), "recent-dirs.json");

/**
 * Where a stored path below `folder` in the state folder leads now: that may have been moved to another machine, or with
 * a renamed home folder.
 */
export function movedWithState(stored: string, folder: string, root = storeRoot()): string {
  if (existsSync(stored)) return stored;
  const [, inside] = stored.replaceAll("\\", "/").split(`/${folder}/`);
  const moved = inside && join(root, folder, inside);
  return moved && existsSync(moved) ? moved : stored;
}

/** The error for a failed write: names a full or read-only disk if that is the cause, else `otherwise`. */
export function writeFailure(otherwise: string): Error {
  try {
    const root = storeRoot();
    if (isReadOnly(root)) return new Error(readOnlyDiskMessage());
    if (statfsSync(root).bavail === 0) return new Error(diskFullMessage());
  } catch {
    // The disk can't be examined: use the given text.
  }
  return new Error(otherwise);
}

function isReadOnly(folder: string): boolean {
  try {
    accessSync(folder, constants.W_OK);
    return false;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "EROFS";
  }
}

/** Removes unfinished files of processes that were killed. */
export function removeUnfinishedWrites(): void {
  const root = storeRoot();
  const entries = readdirSync(root, { withFileTypes: true });
  const folders = entries.flatMap((entry) => (entry.isDirectory() ? join(root, entry.name) : []));
  for (const folder of [root, ...folders]) {
    for (const name of readdirSync(folder)) {
      const [, owner] = /^\..+\.(\d+)\.[0-9a-f-]{36}\.tmp$/.exec(name) ?? [];
      if (owner && !isRunning(Number(owner))) rmSync(join(folder, name), { force: true });
    }
  }
}

/** Creates the folder with its parents and closes it to other users, even if it existed. */
export function ensureDir(dir: string): string {
  try {
    const mode = statSync(dir, { throwIfNoEntry: false })?.mode;
    if (mode === undefined) mkdirSync(dir, { recursive: true, mode: 0o700 });
    // Windows has no such rights. A folder that already has them is not written to.
    if (mode === undefined || ((mode & 0o777) !== 0o700 && process.platform !== "win32"))
      chmodSync(dir, 0o700);
    return dir;
  } catch (error) {
    log("store", "falha ao criar diretório:", errorMessage(error));
    // On a read-only disk Node.js reports that the parent folder is missing.
    throw isReadOnly(dirname(dir)) ? new Error(readOnlyDiskMessage()) : error;
  }
}
