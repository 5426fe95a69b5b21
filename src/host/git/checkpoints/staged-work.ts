import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { log } from "../../diagnostics/log.ts";
import { entryAt } from "../../files/entry-at.ts";
import { runGit } from "../command/run-git.ts";
import { repositoryFolders, withoutOwnFilters } from "../repository.ts";
import { isGitUnderWay } from "../selective-commit/repository-state.ts";
import type { CapturedCheckpoint } from "./checkpoint-capture.ts";
import { names } from "./git-paths.ts";
import { notedFiles } from "./snapshot-notes.ts";

/** What git is in the middle of after a conflict, and what `git reset` ends. */
const ENDED_BY_RESET = ["MERGE_HEAD", "CHERRY_PICK_HEAD", "REVERT_HEAD"];

/**
 * Agents use `git mv`, `git rm` and `git add`. After an undo, the next commit would still take what they have staged so:
 * a file that is back would be deleted for everybody else. So the index gets what the last commit has of such files,
 * unless they were staged before: then the person may have done it.
 */
export async function unstageUndone(
  { commit, repoRoot }: CapturedCheckpoint,
  paths: readonly string[],
  /** When the undone work began, by the drive's clock. */
  since: number,
): Promise<void> {
  const repository = await repositoryFolders(repoRoot);
  const inGitDir = repository && (await readdir(repository.gitDir).catch(() => undefined));
  const { staged: before } = await notedFiles(repoRoot, commit);
  if (!inGitDir || !before) return;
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
  if (isGitUnderWay(inGitDir)) {
    // What a merge has staged belongs to its commit. Once all of it is undone, that commit would count the other branch
    // as merged, without its changes.
    const begun = inGitDir.filter((name) => ENDED_BY_RESET.includes(name));
    const isOfWork = begun.every((name) => (entryAt(join(repository.gitDir, name))?.mtimeMs ?? 0) >= since);
    const endsAll = !isGitUnderWay(inGitDir.filter((name) => !begun.includes(name)));
    if (isOfWork && endsAll && entries.length === staged.length / 2) {
      const environment = await withoutOwnFilters(repository).catch(() => undefined);
      if (environment) await runGit(["reset", "-q"], repoRoot, { environment });
    }
    return;
  }
  const update = await runGit(["update-index", "-z", "--index-info"], repoRoot, { input: entries });
  if (!update.ok) log("checkpoint", "o índice ficou como estava:", update.stderr.trim());
}
