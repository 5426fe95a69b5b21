import { chmodSync, lstatSync, rmdirSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";
import { flushed } from "../../files/private-file.ts";
import { filterInTurns, inTurns } from "../../waiting/in-turns.ts";
import { runGit } from "../command/run-git.ts";
import { repositoryFolders } from "../repository.ts";
import type { CapturedCheckpoint } from "./checkpoint-capture.ts";
import { batched, ignoredPaths, liesInOtherRepository } from "./git-paths.ts";
import type { RestorePlan } from "./restore-plan.ts";
import { entryAt, StandingFiles, standingAt } from "./standing-files.ts";
import { unpackSnapshot } from "./unpacked-snapshot.ts";
import { isForOwnerOnly, notedFiles } from "./working-tree.ts";

/** When this many files have failed one by one, the cause is a common one: stop trying them singly. */
const MAX_SINGLE_FAILURES = 100;

interface RestoreOutcome {
  failed: string[];
  /** Planned deletions that git now ignores. */
  skipped: string[];
}

/**
 * Changes the working tree only: the index, the branches and whatever the plan does not name stay. A file that
 * somebody has saved after `plannedAt` stays too, as a failure.
 */
export async function applyRestore(
  { commit, repoRoot }: CapturedCheckpoint,
  plan: Pick<RestorePlan, "restored" | "deleted" | "moved" | "renamed">,
  plannedAt = Number.POSITIVE_INFINITY,
): Promise<RestoreOutcome> {
  const outcome: RestoreOutcome = { failed: [], skipped: [] };
  const standing = new StandingFiles(repoRoot);
  await standing.look([...plan.restored, ...plan.deleted], plannedAt);
  const takeTurns = inTurns();
  const restored =
    plan.restored.length > 0 ? await unpackedFiles(repoRoot, commit, plan.restored) : undefined;
  const restoreBatch = async (batch: readonly string[], isWhole = true): Promise<void> => {
    // A large file that was never downloaded can be restored as its pointer.
    const environment: Record<string, string> = isWhole ? {} : { GIT_LFS_SKIP_SMUDGE: "1" };
    const write = () => restored?.write(batch, environment);
    let result = await write();
    // Git prints nothing when it is killed: try again.
    const isKilled =
      result?.ok === false && !result.timedOut && `${result.stderr}${result.spawnError}` === "";
    if (isKilled) result = await write();
    if (restored && result?.ok) {
      // Their names could reach the disk before them, and a power failure would leave empty files.
      const places = batch.map(restored.placeOf);
      const files = await filterInTurns(places, (file) => entryAt(file)?.isFile() === true);
      await Promise.all(files.map((file) => flushed(file)));
      for (const path of batch) {
        await takeTurns();
        try {
          const keptAs = plan.renamed?.get(path);
          if (keptAs) await standing.replaceKeeping(path, restored.prepared(path), keptAs);
          else await standing.replace(path, restored.prepared(path));
        } catch (error) {
          log("checkpoint", "não foi possível restaurar", path, errorMessage(error));
          outcome.failed.push(path);
        }
      }
      return;
    }
    if (restored && batch.length > 1 && !result?.timedOut && outcome.failed.length < MAX_SINGLE_FAILURES) {
      // Find out which file fails by trying both halves.
      const half = Math.ceil(batch.length / 2);
      await restoreBatch(batch.slice(0, half));
      return restoreBatch(batch.slice(half));
    }
    if (isWhole && result?.stderr.includes("smudge filter lfs")) return restoreBatch(batch, false);
    log("checkpoint", "restore falhou:", (result?.stderr || result?.spawnError)?.trim());
    outcome.failed.push(...batch);
  };
  const restore = async (paths: readonly string[]) => {
    for (const batch of batched(paths)) await restoreBatch(batch);
  };
  // Git would delete a folder with all its content to put the file in its place.
  const underFolders = await filterInTurns(plan.restored, (path) => isFolder(join(repoRoot, path)));
  await restore(plan.restored.filter((path) => !underFolders.includes(path)));
  // Checked again, since the restored files may include git's ignore rules.
  const ignored = await ignoredPaths(repoRoot, plan.deleted);
  for (const path of plan.deleted) {
    await takeTurns();
    if (ignored.has(path)) {
      outcome.skipped.push(path);
      continue;
    }
    if (outcome.failed.includes(plan.moved?.get(path) ?? "")) {
      outcome.failed.push(path);
      continue;
    }
    // A restored folder may have taken the place of the file.
    if (!standingAt(repoRoot, path) || liesInOtherRepository(repoRoot, path)) continue;
    try {
      standing.remove(path);
    } catch (error) {
      log("checkpoint", "não foi possível remover", path, errorMessage(error));
      outcome.failed.push(path);
    }
  }

  for (const path of underFolders) await removeEmptyFolders(join(repoRoot, path));
  const blocked = underFolders.filter((path) => isFolder(join(repoRoot, path)));
  outcome.failed.push(...blocked);
  await restore(underFolders.filter((path) => !blocked.includes(path)));
  await restored?.remove();
  return outcome;
}

/** Unpacks a snapshot's files, which then get their modes. */
async function unpackedFiles(repoRoot: string, commit: string, paths: readonly string[]) {
  const repository = await repositoryFolders(repoRoot);
  if (!repository) return undefined;
  const noted = await notedFiles(repoRoot, commit);
  const snapshot = await unpackSnapshot(repository, commit, noted.ownBytes).catch((error) =>
    log("checkpoint", errorMessage(error)),
  );
  if (!snapshot) return undefined;
  const ownersOnly = new Set([
    ...noted.ownersOnly,
    ...(await filterInTurns(paths, (path) => isForOwnerOnly(entryAt(join(repoRoot, path))))),
  ]);
  // Some people tell git to ignore modes. Files then keep the ones that they have now.
  const modes = await runGit(["config", "--type=bool", "core.fileMode"], repoRoot);
  const gitKeepsModes = modes.stdout.trim() !== "false";
  const prepared = (path: string) => {
    const [file, now] = [snapshot.placeOf(path), entryAt(join(repoRoot, path))];
    if (!entryAt(file)?.isFile()) return file;
    if (!gitKeepsModes && now?.isFile()) chmodSync(file, now.mode & 0o777);
    // Git writes every file with the usual rights.
    if (ownersOnly.has(path)) chmodSync(file, lstatSync(file).mode & 0o700);
    return file;
  };
  return { ...snapshot, prepared };
}

/** Whether the path is a folder; a link to one does not count. */
function isFolder(path: string): boolean {
  return entryAt(path)?.isDirectory() ?? false;
}

async function removeEmptyFolders(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    // Empty folders inside `.git` are needed by git.
    if (entry.isDirectory() && entry.name !== ".git") await removeEmptyFolders(join(folder, entry.name));
  }
  try {
    rmdirSync(folder);
  } catch {
    // The folder is not empty, so it stays.
  }
}
