import { readdir } from "node:fs/promises";
import { setTimeout as delay } from "node:timers/promises";
import { log } from "../../diagnostics/log.ts";
import { runGit } from "../command/run-git.ts";
import { repositoryFolders } from "../repository.ts";
import { isGitUnderWay } from "../selective-commit/repository-state.ts";
import { eachBatch, names } from "./git-paths.ts";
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
 * The staged files that git names. `committed` is a line for `update-index` that gives a file back what the last commit
 * has. `noted` also tells that, behind what the index has now. Of a file in conflict the index has several versions, so
 * only its path is noted.
 */
export function stagedFiles(output: string): { path: string; committed: string; noted: string }[] {
  const pieces = names(output);
  return pieces.flatMap((piece, place) => {
    if (place % 2 === 1) return [];
    const path = pieces[place + 1] ?? "";
    const [mode, modeNow, id, idNow, change] = piece.slice(1).split(" ");
    const noted = change === "U" ? path : `${modeNow} ${idNow} ${id}\t${path}`;
    return [{ path, committed: `${mode} ${id}\t${path}`, noted }];
  });
}

/** Notes of an earlier version don't tell what the last commit had. */
const NOTED = /^(\d+ ([0-9a-f]+))(?: ([0-9a-f]+))?\t/;
const NOTHING = /^0+$/;

/** Even `git status` locks the index while it looks, and some editors run it whenever files change. */
const LOCKED = /index\.lock': File exists/;
const LOCKED_FOR_MS = 5000;
const LOOK_MS = 100;

/** The snapshots before and after a piece of work, and those around undos since. */
interface Work {
  commit?: string;
  endCommit?: string;
  between?: readonly (readonly [before: string, after: string])[];
}

/** What has been taken back. */
interface Undone {
  work: readonly Work[];
  /** Which piece of the work was the first to change a file. */
  firstWork: (path: string) => number;
  paths: readonly string[];
}

/**
 * Agents use `git mv`, `git rm`, `git add`, `git reset` and `git stash`. After an undo, the next commit would still take
 * what they have staged: a file that is back would be deleted for everybody else. So the index gets back what the person
 * had staged, and of the other undone files what the last commit has. False when git can't.
 */
export async function unstageUndone(
  root: string,
  undone: Undone,
  end = performance.now() + LOCKED_FOR_MS,
): Promise<boolean> {
  const repository = await repositoryFolders(root);
  const inGitDir = repository && (await readdir(repository.gitDir).catch(() => undefined));
  // What a merge has staged belongs to its commit.
  if (!inGitDir || isGitUnderWay(inGitDir)) return true;
  const staged = new Map(
    stagedFiles((await runGit(STAGED, root)).stdout).map((file) => [file.path, file] as const),
  );
  const chosen = await stagedByPerson(root, undone, staged);
  if (!chosen) return true;
  const changed = undone.paths.filter((path) => staged.get(path)?.noted !== chosen.get(path));
  if (changed.length === 0) return true;
  const noted = changed.map((path) => NOTED.exec(chosen.get(path) ?? "") ?? []);
  const input = noted.map(([, , id = "-"]) => `${id}\n`).join("");
  const sizes = await runGit(["cat-file", "--batch-check=%(objectsize)"], root, { input });
  const told = sizes.stdout.split("\n");
  const entries = changed.flatMap((path, place) => {
    if (!chosen.has(path)) return staged.get(path)?.committed ?? [];
    const [, entry, id = ""] = noted[place] ?? [];
    // Git may have cleaned up what was staged. Then the index stays as it is.
    return NOTHING.test(id) || /^\d+$/.test(told[place] ?? "") ? `${entry}\t${path}` : [];
  });
  if (entries.length === 0) return true;
  const update = await runGit(["update-index", "-z", "--index-info"], root, { input: entries });
  if (update.ok) return true;
  if (LOCKED.test(update.stderr) && performance.now() < end) {
    await delay(LOOK_MS);
    // Read anew, since the lock may have been that of the person's commit.
    return unstageUndone(root, undone, end);
  }
  log("checkpoint", "o índice ficou como estava:", update.stderr.trim());
  return false;
}

/**
 * What the person had staged when the work first changed a file, as it was noted. It counts no longer once somebody has
 * committed the file, or the person has unstaged it: between two pieces of the work, or until `now`. Undefined when nobody
 * knows what was staged.
 */
async function stagedByPerson(
  root: string,
  { work, firstWork }: Undone,
  now: ReadonlyMap<string, unknown>,
): Promise<Map<string, string> | undefined> {
  const stagedIn = async (snapshot?: string) => {
    const { staged } = snapshot ? await notedFiles(root, snapshot) : {};
    return staged && new Map(staged.map((noted) => [noted.replace(NOTED, ""), noted]));
  };
  let chosen: Map<string, string> | undefined;
  let left = new Map<string, string>();
  const pieces = work.flatMap(({ commit, endCommit, between = [] }, index) => [
    { index, begin: commit, end: endCommit },
    ...between.map(([begin, end]) => ({ index: index + 1, begin, end })),
  ]);
  for (const { index, begin, end } of pieces) {
    const begun = await stagedIn(begin);
    if (begin && !begun && !chosen) return undefined;
    if (!begun) continue;
    chosen ??= new Map();
    for (const path of left.keys()) if (!begun.has(path)) chosen.delete(path);
    for (const [path, noted] of begun)
      if (left.get(path) !== noted && firstWork(path) >= index) chosen.set(path, noted);
    left = (await stagedIn(end)) ?? begun;
  }
  for (const path of left.keys()) if (!now.has(path)) chosen?.delete(path);
  const committed = await committedIds(root, [...(chosen?.keys() ?? [])]);
  for (const [path, noted] of chosen ?? []) {
    const [, , , before] = NOTED.exec(noted) ?? [];
    const isSame = NOTHING.test(before ?? "0") ? !committed.has(path) : committed.get(path) === before;
    if (before && !isSame) chosen?.delete(path);
  }
  return chosen;
}

/** Git's ids of what the last commit has of the files. */
async function committedIds(root: string, paths: readonly string[]): Promise<Map<string, string>> {
  const lines = await eachBatch(paths, async (batch) => {
    const args = ["--literal-pathspecs", "ls-tree", "-r", "-z", "HEAD", "--", ...batch];
    return names((await runGit(args, root)).stdout);
  });
  return new Map(
    [...lines].map((line) => {
      const [, id = "", path = ""] = /^\d+ \w+ ([0-9a-f]+)\t(.*)$/s.exec(line) ?? [];
      return [path, id];
    }),
  );
}
