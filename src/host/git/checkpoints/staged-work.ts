import { readdir } from "node:fs/promises";
import { log } from "../../diagnostics/log.ts";
import { runGit } from "../command/run-git.ts";
import { repositoryFolders } from "../repository.ts";
import { isGitUnderWay } from "../selective-commit/repository-state.ts";
import type { CapturedCheckpoint } from "./checkpoint-capture.ts";
import { names } from "./git-paths.ts";
import { notedFiles } from "./snapshot-notes.ts";

/**
 * Agents use `git mv`, `git rm` and `git add`. After an undo, the next commit would still take what they have staged so:
 * a file that is back would be deleted for everybody else. So the index gets what the last commit has of such files,
 * unless they were staged before: then the person may have done it.
 */
export async function unstageUndone(
  { commit, repoRoot }: CapturedCheckpoint,
  paths: readonly string[],
): Promise<void> {
  const repository = await repositoryFolders(repoRoot);
  const inGitDir = repository && (await readdir(repository.gitDir).catch(() => undefined));
  const { staged: before } = await notedFiles(repoRoot, commit);
  // What a merge has staged belongs to its commit.
  if (!inGitDir || isGitUnderWay(inGitDir) || !before) return;
  const compare = ["diff-index", "--cached", "--no-abbrev", "--no-renames", "-z", "HEAD"];
  const staged = names((await runGit(compare, repoRoot)).stdout);
  const [isBack, mayBeTheirs] = [new Set(paths), new Set(before)];
  const entries: string[] = [];
  const pieces = staged.values();
  for (const piece of pieces) {
    const path = pieces.next().value ?? "";
    const [mode = "", , id = ""] = piece.slice(1).split(" ");
    if (isBack.has(path) && !mayBeTheirs.has(path)) entries.push(`${mode} ${id}\t${path}`);
  }
  if (entries.length === 0) return;
  const update = await runGit(["update-index", "-z", "--index-info"], repoRoot, { input: entries });
  if (!update.ok) log("checkpoint", "o índice ficou como estava:", update.stderr.trim());
}
