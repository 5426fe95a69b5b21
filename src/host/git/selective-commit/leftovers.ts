import { existsSync, mkdirSync, readdirSync, renameSync, type Stats, writeFileSync } from "node:fs";
import { mkdtemp, readdir, rm, stat, unlink, utimes, writeFile } from "node:fs/promises";
import { tmpdir, uptime } from "node:os";
import { basename, join, resolve } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { readSmallFile } from "../../files/bounded-read.ts";
import { entryAt } from "../../files/entry-at.ts";
import { isDirectory } from "../../files/is-directory.ts";
import { isRunning } from "../../state/running-process.ts";

const FOLDER = /^commit-(preview|selection)-(\d+)-/;
const LONGEST_MS = 60 * 60 * 1000;
const SIGN_OF_LIFE_MS = 10 * 60 * 1000;

/** Some hooks take minutes, and most set nothing aside. */
const LONGEST_WAIT_MS = 30_000;

const BRANCH_LOCK_MS = 500;
const MAX_NOTE_BYTES = 4096;

/** Notes in the commit's folder, for the host that cleans up after a killed one. */
export const LOCK_FILE = "lock";
export const GIT_FILE = "git";
export const COMMITTED_FILE = "committed";

/** Asks the workbench that commits to stop. */
const STOP_FILE = "stop";
const LOOK_FOR_STOP_MS = 1000;

/** Reserves the room for a note that must be writable later even if the disk is full. */
export const reserveNote = (path: string) => writeFile(path, " ".repeat(80));

/** Writes the note into the reserved room. */
export function fillNote(path: string, text: string): void {
  writeFileSync(path, text, { flag: "r+" });
}

/** The folders of this process's operations. One that was killed may have had the same process id. */
const own = new Set<string>();

/** Creates a folder for one operation; its name contains the process id. */
export async function operationFolder(gitDir: string, kind: "preview" | "selection"): Promise<string> {
  const folder = await mkdtemp(join(gitDir, `commit-${kind}-${process.pid}-`));
  own.add(basename(folder));
  return folder;
}

/** The place for what an operation can't have on the drive of its repository. */
export const folderElsewhere = (folder: string) => join(tmpdir(), basename(folder));

export async function removeOperation(folder: string): Promise<void> {
  own.delete(basename(folder));
  for (const place of [folderElsewhere(folder), folder]) await rm(place, { recursive: true, force: true });
}

/** Touches the operation's folder regularly, since hooks may take long and it must not look abandoned. */
export const keepAlive = (folder: string) =>
  setInterval(() => utimes(folder, new Date(), new Date()).catch(() => {}), SIGN_OF_LIFE_MS).unref();

/**
 * The folder of a commit that another workbench makes here: a second one, or one whose window was closed while its
 * hooks ran.
 */
export const commitElsewhere = (gitDir: string) => commitUnderWay(gitDir, (name) => !own.has(name));

function commitUnderWay(gitDir: string, isMeant: (name: string) => boolean): string | undefined {
  const folders = readdirSync(gitDir).filter(
    (name) => FOLDER.exec(name)?.[1] === "selection" && isMeant(name),
  );
  return folders.map((name) => join(gitDir, name)).find(isUnderWay);
}

function isUnderWay(folder: string): boolean {
  const name = basename(folder);
  const owner = Number(FOLDER.exec(name)?.[2]);
  const status = entryAt(folder);
  if (!status?.isDirectory() || isOld(status)) return false;
  return owner === process.pid ? own.has(name) : isRunning(owner);
}

/**
 * When a folder was not touched for so long, or since the machine's start, another process has its process id. One from
 * the future may have come with an unpacked project.
 */
function isOld({ mtimeMs }: Stats): boolean {
  const age = Date.now() - mtimeMs;
  return age > Math.min(LONGEST_MS, uptime() * 1000) || age < -LONGEST_MS;
}

/**
 * Waits until no commit is under way: hooks may have set aside the changes that it leaves out. False when one takes too
 * long.
 */
export async function commitsEnded(gitDir: string): Promise<boolean> {
  const until = Date.now() + LONGEST_WAIT_MS;
  while (isDirectory(gitDir) && commitUnderWay(gitDir, () => true)) {
    if (Date.now() >= until) return false;
    await delay(100);
  }
  return true;
}

/** Makes a folder: a project from elsewhere may have a link here, and a file would be written where that leads. */
export const askToStop = (folder: string) => mkdirSync(join(folder, STOP_FILE), { recursive: true });

/** Calls `stop` once another workbench has asked for it. */
export const hearStop = (folder: string, stop: () => void) =>
  setInterval(() => existsSync(join(folder, STOP_FILE)) && stop(), LOOK_FOR_STOP_MS).unref();

/** Identifies a file independent of its name; null when there is none. */
export function fileIdentity(path: string): string | null {
  const status = entryAt(path);
  return status?.isFile() ? `${status.dev}:${status.ino}` : null;
}

/** Whether an interrupted commit may have left something in this repository. Does not start git. */
export function mayHaveLeftovers(root: string): boolean {
  const gitDir = join(root, ".git");
  return isDirectory(gitDir) && readdirSync(gitDir).some((name) => FOLDER.test(name));
}

/** Completes or removes what a killed host has left, so that its lock does not block others. */
export async function settleLeftovers(gitDir: string): Promise<void> {
  for (const name of await readdir(gitDir)) {
    const owner = Number(FOLDER.exec(name)?.[2]);
    if (!owner) continue;
    const folder = join(gitDir, name);
    const status = await stat(folder).catch(() => undefined);
    // Another workbench has removed it.
    if (!status) continue;
    const isAbandoned = isOld(status);
    // The folder may have this process's id, since no other operation of this process is running in this working
    // tree.
    if (owner !== process.pid && isRunning(owner) && !isAbandoned) continue;
    // Git may still be running without the host, and needs the folder.
    const git = Number(textOf(join(folder, GIT_FILE)));
    if (git && !isAbandoned && isRunning(git)) continue;
    const lock = join(gitDir, "index.lock");
    if (textOf(join(folder, LOCK_FILE)) === fileIdentity(lock)) {
      // If the commit exists, the lock file contains its index.
      if (textOf(join(folder, COMMITTED_FILE))) renameSync(lock, join(gitDir, "index"));
      else await unlink(lock);
    }
    await releaseBranch(gitDir, status.birthtimeMs);
    await removeOperation(folder);
  }
}

/** Removes the locks of the current branch that a killed git has left; they would prevent every commit. */
export async function releaseBranch(gitDir: string, since: number): Promise<void> {
  const branch = /^ref: (refs\/heads\/(?!.*\.\.).+)$/.exec(textOf(join(gitDir, "HEAD")) ?? "")?.[1];
  const common = resolve(gitDir, textOf(join(gitDir, "commondir")) ?? ".");
  // Some repositories keep all branches in tables.
  const tables = [gitDir, common].map((folder) => join(folder, "reftable/tables.list.lock"));
  const ofBranch = branch ? [join(common, `${branch}.lock`)] : [];
  await releaseLocks([...new Set([join(gitDir, "HEAD.lock"), ...tables, ...ofBranch])], since);
}

/** Removes those locks that were made after `since` and stay: a running git only holds them for an instant. */
export async function releaseLocks(locks: readonly string[], since: number): Promise<void> {
  const held = locks.flatMap((lock) => {
    const status = entryAt(lock);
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
