import { chmodSync, chownSync, lstatSync, rmdirSync, type Stats } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";
import { entryAt } from "../../files/entry-at.ts";
import { flushed } from "../../files/private-file.ts";
import { TrashFolder } from "../../files/trash-folder.ts";
import { filterInTurns, inTurns } from "../../waiting/in-turns.ts";
import type { GitResult } from "../command/git-result.ts";
import { repositoryFolders } from "../repository.ts";
import type { CapturedCheckpoint } from "./checkpoint-capture.ts";
import { liesInOtherRepository } from "./git-paths.ts";
import type { RestorePlan } from "./restore-plan.ts";
import { notedFiles } from "./snapshot-notes.ts";
import { isFolderAt, StandingFiles, standingAt } from "./standing-files.ts";
import { type UnpackedSnapshot, unpackSnapshot } from "./unpacked-snapshot.ts";

/** When this many files have failed one by one, the cause is a common one: stop trying them singly. */
const MAX_SINGLE_FAILURES = 100;
/** Each is open meanwhile, and systems limit how many files may be. */
const FLUSHED_AT_ONCE = 100;

/**
 * Changes the working tree only: the index, the branches and whatever the plan does not name stay. So do the files in
 * `saved`, and those that somebody has saved after `plannedAt`. Answers the files that stay against the plan.
 */
export async function applyRestore(
  { commit, repoRoot }: CapturedCheckpoint,
  plan: Pick<RestorePlan, "restored" | "deleted" | "takenIn" | "moved" | "madeFolders">,
  plannedAt = Number.POSITIVE_INFINITY,
  saved: readonly string[] = [],
): Promise<{ failed: string[] }> {
  const failed = new Set<string>();
  const trash = new TrashFolder(repoRoot);
  const standing = new StandingFiles(repoRoot, trash, saved);
  await standing.look([...plan.restored, ...plan.deleted], plannedAt);
  const takeTurns = inTurns();
  const attempt = async (path: string, whatFails: string, change: () => Promise<void> | void) => {
    await takeTurns();
    try {
      await change();
    } catch (error) {
      log("checkpoint", whatFails, path, errorMessage(error));
      failed.add(path);
    }
  };

  const snapshot = plan.restored.length > 0 ? await unpackedFiles(repoRoot, commit) : undefined;
  const restore = async (paths: readonly string[]): Promise<void> => {
    if (paths.length === 0) return;
    const written = snapshot && (await write(snapshot, paths));
    if (snapshot && written?.ok) {
      // Their names could reach the disk before them, and a power failure would leave empty files.
      const files = await filterInTurns(
        paths.map(snapshot.placeOf),
        (file) => entryAt(file)?.isFile() === true,
      );
      for (let place = 0; place < files.length; place += FLUSHED_AT_ONCE) {
        await Promise.all(files.slice(place, place + FLUSHED_AT_ONCE).map((file) => flushed(file)));
      }
      for (const path of paths) {
        if (failed.has(plan.takenIn?.get(path) ?? "")) failed.add(path);
        else {
          await attempt(path, "não foi possível restaurar", () => {
            return standing.replace(path, snapshot.prepared(path));
          });
        }
      }
    } else if (written && !written.timedOut && paths.length > 1 && failed.size < MAX_SINGLE_FAILURES) {
      // Find out which file fails by trying both halves.
      const half = Math.ceil(paths.length / 2);
      await restore(paths.slice(0, half));
      await restore(paths.slice(half));
    } else {
      log("checkpoint", "restore falhou:", (written?.stderr || written?.spawnError)?.trim());
      for (const path of paths) failed.add(path);
    }
  };
  const remove = async (path: string) => {
    // The file may have come back under its old name only.
    if (failed.has(plan.moved?.get(path) ?? "")) failed.add(path);
    // A restored folder may have taken the place of the file.
    else if (standingAt(repoRoot, path) && !liesInOtherRepository(repoRoot, path))
      await attempt(path, "não foi possível remover", () => standing.remove(path));
  };

  // A folder that stands in a file's place is only removed when nothing is left in it.
  const underFolders = new Set(await filterInTurns(plan.restored, (path) => isFolderAt(repoRoot, path)));
  await restore(plan.restored.filter((path) => !underFolders.has(path)));
  for (const path of plan.deleted) await remove(path);
  for (const path of underFolders) await removeEmptyFolders(join(repoRoot, path));
  const [blocked, free] = [true, false].map((isBlocked) =>
    [...underFolders].filter((path) => isFolderAt(repoRoot, path) === isBlocked),
  );
  for (const path of blocked ?? []) failed.add(path);
  await restore(free ?? []);
  for (const folder of plan.madeFolders?.toReversed() ?? []) removeIfEmpty(join(repoRoot, folder));
  await Promise.all([snapshot?.remove(), trash.close()]);
  return { failed: [...failed] };
}

async function write(snapshot: UnpackedSnapshot, paths: readonly string[]): Promise<GitResult> {
  const written = await snapshot.write(paths);
  if (written.ok || written.timedOut) return written;
  // Git prints nothing when it is killed: try again.
  if (`${written.stderr}${written.spawnError}` === "") return snapshot.write(paths);
  // A large file that was never downloaded can be restored as its pointer.
  const isNotHere = paths.length === 1 && written.stderr.includes("smudge filter lfs");
  return isNotHere ? snapshot.write(paths, { GIT_LFS_SKIP_SMUDGE: "1" }) : written;
}

/** Unpacks a snapshot's files, which then get their modes. */
async function unpackedFiles(repoRoot: string, commit: string) {
  const repository = await repositoryFolders(repoRoot);
  if (!repository) return undefined;
  const noted = await notedFiles(repoRoot, commit);
  const snapshot = await unpackSnapshot(repository, commit, noted).catch((error) =>
    log("checkpoint", errorMessage(error)),
  );
  if (!snapshot) return undefined;
  const ownersOnly = new Set(noted.ownersOnly);
  const prepared = (path: string) => {
    const [file, now] = [snapshot.placeOf(path), standingAt(repoRoot, path)];
    if (!entryAt(file)?.isFile()) return file;
    if (now?.isFile()) handOver(file, now);
    const rights = now?.isFile() ? now.mode & 0o777 : 0o777;
    if (!snapshot.keepsModes && now?.isFile()) chmodSync(file, rights);
    // Git writes every file with the usual rights, but nobody gets to read one who can't now.
    const readers = ownersOnly.has(path) ? 0o700 : rights | ((rights & 0o444) >> 2);
    const { mode, gid } = lstatSync(file);
    // Those who share a folder can still write in it, and no other group if the file could not be given to theirs.
    const writers = now?.isFile() && now.gid === gid ? now.mode & 0o020 : 0;
    chmodSync(file, (mode | writers) & readers);
    return file;
  };
  return { ...snapshot, prepared };
}

/** Gives the file the owner and the group of another, as far as the system lets us. */
function handOver(file: string, { uid, gid }: Stats): void {
  try {
    // Only an administrator can give files away.
    chownSync(file, process.getuid?.() === 0 ? uid : lstatSync(file).uid, gid);
  } catch {
    // We don't belong to that group.
  }
}

async function removeEmptyFolders(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    // Empty folders inside `.git` are needed by git.
    if (entry.isDirectory() && entry.name !== ".git") await removeEmptyFolders(join(folder, entry.name));
  }
  removeIfEmpty(folder);
}

function removeIfEmpty(folder: string): void {
  try {
    rmdirSync(folder);
  } catch {
    // The folder is not empty, so it stays.
  }
}
