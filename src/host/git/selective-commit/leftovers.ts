import { lstatSync, readdirSync, renameSync, writeFileSync } from "node:fs";
import { mkdtemp, readdir, rm, stat, unlink, writeFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { readSmallFile } from "../../files/bounded-read.ts";
import { isDirectory } from "../../files/is-directory.ts";
import { isRunning } from "../../state/running-process.ts";

const FOLDER = /^commit-(?:preview|selection)-(\d+)-/;
/** No operation lasts that long; whoever bears its process's number by then is somebody else. */
const LONGEST_MS = 60 * 60 * 1000;

const BRANCH_LOCK_MS = 500;
const MAX_NOTE_BYTES = 4096;

/** What a commit leaves in its folder, for whoever comes after a host that was killed. */
export const LOCK_FILE = "lock";
export const GIT_FILE = "git";
export const COMMITTED_FILE = "committed";

/** Takes the room for a note that is written when a full disk must not matter any more. */
export const reserveNote = (path: string) => writeFile(path, " ".repeat(80));

/** Into the reserved room. */
export function fillNote(path: string, text: string): void {
  writeFileSync(path, text, { flag: "r+" });
}

/** A folder for one operation, told from those of others by the name. */
export function operationFolder(gitDir: string, kind: "preview" | "selection"): Promise<string> {
  return mkdtemp(join(gitDir, `commit-${kind}-${process.pid}-`));
}

/** Which file it is, whatever its name. */
export function fileIdentity(path: string): string | null {
  const status = lstatSync(path, { throwIfNoEntry: false });
  return status?.isFile() ? `${status.dev}:${status.ino}` : null;
}

/** Whether there may be something to settle in a repository's top folder. Starts no git. */
export function mayHaveLeftovers(root: string): boolean {
  const gitDir = join(root, ".git");
  return isDirectory(gitDir) && readdirSync(gitDir).some((name) => FOLDER.test(name));
}

/** Ends what a killed host left half done, so that its lock stops nobody. */
export async function settleLeftovers(gitDir: string): Promise<void> {
  for (const name of await readdir(gitDir)) {
    const owner = Number(FOLDER.exec(name)?.[1]);
    if (!owner) continue;
    const folder = join(gitDir, name);
    const status = await stat(folder).catch(() => undefined);
    // Another workbench was faster.
    if (!status) continue;
    const isOld = Date.now() - status.mtimeMs > LONGEST_MS;
    // Nothing else of this process is at work in this working tree.
    if (owner !== process.pid && isRunning(owner) && !isOld) continue;
    // Git goes on without the host, and still needs the folder.
    const git = Number(textOf(join(folder, GIT_FILE)));
    if (git && !isOld && isRunning(git)) continue;
    const lock = join(gitDir, "index.lock");
    if (textOf(join(folder, LOCK_FILE)) === fileIdentity(lock)) {
      // The lock holds the index that belongs to the commit, if there is one.
      if (textOf(join(folder, COMMITTED_FILE))) renameSync(lock, join(gitDir, "index"));
      else await unlink(lock);
    }
    await releaseBranch(gitDir, status.birthtimeMs);
    await rm(folder, { recursive: true, force: true });
  }
}

/**
 * Removes the locks of the checked-out branch that were taken `since` then and are still there: a git that was killed
 * left them, and nobody could commit any more. One that lives holds them for an instant.
 */
export async function releaseBranch(gitDir: string, since: number): Promise<void> {
  const branch = /^ref: (refs\/heads\/(?!.*\.\.).+)$/.exec(textOf(join(gitDir, "HEAD")) ?? "")?.[1];
  const common = resolve(gitDir, textOf(join(gitDir, "commondir")) ?? ".");
  const locks = [join(gitDir, "HEAD.lock"), ...(branch ? [join(common, `${branch}.lock`)] : [])];
  const held = locks.flatMap((lock) => {
    const status = lstatSync(lock, { throwIfNoEntry: false });
    return status && status.mtimeMs >= since ? { lock, identity: fileIdentity(lock) } : [];
  });
  if (held.length === 0) return;
  await delay(BRANCH_LOCK_MS);
  for (const { lock, identity } of held) if (identity && fileIdentity(lock) === identity) await unlink(lock);
}

function textOf(path: string): string | undefined {
  try {
    return readSmallFile(path, Buffer.alloc(MAX_NOTE_BYTES))?.toString("utf8").trim();
  } catch {
    return undefined;
  }
}
