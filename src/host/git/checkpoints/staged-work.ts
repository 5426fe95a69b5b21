import { readdir } from "node:fs/promises";
import { setTimeout as delay } from "node:timers/promises";
import { log } from "../../diagnostics/log.ts";
import { runGit } from "../command/run-git.ts";
import { repositoryFolders } from "../repository.ts";
import { isGitUnderWay } from "../selective-commit/repository-state.ts";
import type { CapturedCheckpoint } from "./checkpoint-capture.ts";
import { names } from "./git-paths.ts";
import { notedFiles } from "./snapshot-notes.ts";

/**
 * Compares git's index with the last commit, or with nothing before the first one. After `git add -N` git knows of a file,
 * but has nothing of it to commit.
 */
export const STAGED = [
  ...["diff", "--cached", "--raw", "--no-abbrev", "--no-renames", "-z"],
  "--ita-invisible-in-index",
];

/**
 * The staged files that git names, as lines for `update-index`: `committed` gives a file back what the last commit has,
 * `noted` what the index has now. Of a file in conflict the index has several versions, so only its path is noted.
 */
export function stagedFiles(output: string): { path: string; committed: string; noted: string }[] {
  const pieces = names(output);
  return pieces.flatMap((piece, place) => {
    if (place % 2 === 1) return [];
    const path = pieces[place + 1] ?? "";
    const [mode, modeNow, id, idNow, change] = piece.slice(1).split(" ");
    const noted = change === "U" ? path : `${modeNow} ${idNow}\t${path}`;
    return [{ path, committed: `${mode} ${id}\t${path}`, noted }];
  });
}

const NOTED = /^\d+ ([0-9a-f]+)\t/;
const DELETED = /^0+ 0+\t/;

export const stagedPath = (noted: string) => noted.replace(NOTED, "");

/** Even `git status` locks the index while it looks, and some editors run it whenever files change. */
const LOCKED = /index\.lock': File exists/;
const LOCKED_FOR_MS = 5000;
const LOOK_MS = 100;

/** The files before and after a piece of work. */
interface Snapshots {
  commit?: string;
  endCommit?: string;
}

/**
 * Agents use `git mv`, `git rm` and `git add`. After an undo, the next commit would still take what they have staged so:
 * a file that is back would be deleted for everybody else. So the index gets back what it had of such files: what the
 * person had staged before, or else what the last commit has. `work` are the snapshots around each piece of the work.
 */
export async function unstageUndone(
  checkpoint: CapturedCheckpoint,
  paths: readonly string[],
  work: readonly Snapshots[],
  end = performance.now() + LOCKED_FOR_MS,
): Promise<void> {
  const { commit, repoRoot } = checkpoint;
  const repository = await repositoryFolders(repoRoot);
  const inGitDir = repository && (await readdir(repository.gitDir).catch(() => undefined));
  const { staged: before } = await notedFiles(repoRoot, commit);
  // What a merge has staged belongs to its commit.
  if (!inGitDir || isGitUnderWay(inGitDir) || !before) return;
  const former = new Map(before.map((noted) => [stagedPath(noted), noted]));
  const staged = new Map(
    stagedFiles((await runGit(STAGED, repoRoot)).stdout).map((file) => [file.path, file] as const),
  );
  const differs = (path: string) => staged.get(path)?.noted !== former.get(path);
  if (paths.some((path) => former.has(path) && differs(path)))
    for (const path of await takenByPerson(work, staged, repoRoot)) former.delete(path);
  const changed = paths.filter(differs);
  if (changed.length === 0) return;
  const input = changed.map((path) => `${NOTED.exec(former.get(path) ?? "")?.[1] ?? "-"}\n`).join("");
  const sizes = await runGit(["cat-file", "--batch-check=%(objectsize)"], repoRoot, { input });
  const told = sizes.stdout.split("\n");
  const entries = changed.flatMap((path, place) => {
    const noted = former.get(path);
    if (noted === undefined) return staged.get(path)?.committed ?? [];
    // Git may have cleaned up what was staged. Then the index stays as it is.
    return DELETED.test(noted) || /^\d+$/.test(told[place] ?? "") ? noted : [];
  });
  if (entries.length === 0) return;
  const update = await runGit(["update-index", "-z", "--index-info"], repoRoot, { input: entries });
  if (update.ok) return;
  if (LOCKED.test(update.stderr) && performance.now() < end) {
    await delay(LOOK_MS);
    // Read anew, since the lock may have been that of the person's commit.
    return unstageUndone(checkpoint, paths, work, end);
  }
  log("checkpoint", "o índice ficou como estava:", update.stderr.trim());
}

/**
 * What the person has committed or unstaged since the work began: it was still staged when a piece of the work ended, and
 * no longer when the next one began, or `now`. During the work, the agent may have used `git stash` or `git reset`.
 */
async function takenByPerson(
  work: readonly Snapshots[],
  now: ReadonlyMap<string, unknown>,
  root: string,
): Promise<string[]> {
  const stagedIn = async (snapshot?: string) => {
    const { staged } = snapshot ? await notedFiles(root, snapshot) : {};
    return staged && new Set(staged.map(stagedPath));
  };
  const taken: string[] = [];
  let left = new Set<string>();
  for (const { commit, endCommit } of work) {
    const begun = await stagedIn(commit);
    if (!begun) continue;
    taken.push(...[...left].filter((path) => !begun.has(path)));
    left = (await stagedIn(endCommit)) ?? begun;
  }
  return [...taken, ...[...left].filter((path) => !now.has(path))];
}
