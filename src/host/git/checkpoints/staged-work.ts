import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { log } from "../../diagnostics/log.ts";
import { entryAt } from "../../files/entry-at.ts";
import { runGit } from "../command/run-git.ts";
import { repositoryFolders, withoutOwnFilters } from "../repository.ts";
import { isGitUnderWay } from "../selective-commit/repository-state.ts";
import type { CapturedCheckpoint } from "./checkpoint-capture.ts";
import { names } from "./git-paths.ts";

/** What git is in the middle of after a conflict, and what `git reset` ends. */
const ENDED_BY_RESET = ["MERGE_HEAD", "CHERRY_PICK_HEAD", "REVERT_HEAD"];

/**
 * Agents use `git mv`, `git rm` and `git add`. After an undo, the next commit would still take what they have staged so:
 * a file that is back would be deleted for everybody else. So the index gets what the last commit has of such files,
 * unless they had other changes before: then the person may have staged these.
 */
export async function unstageUndone(
  { commit, repoRoot }: CapturedCheckpoint,
  /** The tree from before the undo. */
  undone: string,
  paths: readonly string[],
  /** When the undone work began, by the drive's clock. */
  since: number,
): Promise<void> {
  const repository = await repositoryFolders(repoRoot);
  const inGitDir = repository && (await readdir(repository.gitDir).catch(() => undefined));
  if (!inGitDir) return;
  const differing = async (...between: string[]) => {
    const { ok, stdout } = await runGit([...between, "--no-renames", "-z"], repoRoot);
    return ok ? names(stdout) : undefined;
  };
  const staged = await differing("diff-index", "--cached", "--no-abbrev", "HEAD");
  if (!staged?.length) return;
  const others = await differing("diff-index", "--cached", "--name-only", undone);
  const changedBefore = await differing("diff-tree", "-r", "--name-only", "HEAD", commit);
  if (!others || !changedBefore) return;
  const [isBack, isOther, hadChanges] = [new Set(paths), new Set(others), new Set(changedBefore)];
  const changes = staged.flatMap((piece, place) => {
    const [mode = "", , id = "", idNow = "", change = ""] = piece.slice(1).split(" ");
    return place % 2 === 0 ? [{ path: staged[place + 1] ?? "", mode, id, idNow, change }] : [];
  });
  const undoneChanges = changes.filter(({ path }) => isBack.has(path));
  const added = undoneChanges.filter(({ path, change }) => change === "A" && !hadChanges.has(path));
  // The old name may have got a new file since.
  const moved = new Set(added.map(({ idNow }) => idNow));
  const entries = undoneChanges.flatMap(({ path, mode, id, change }) => {
    const mayBeTheirs = change === "D" ? isOther.has(path) && !moved.has(id) : hadChanges.has(path);
    return mayBeTheirs ? [] : [`${mode} ${id}\t${path}`];
  });
  if (isGitUnderWay(inGitDir)) {
    // What a merge has staged belongs to its commit. Once all of it is undone, that commit would count the other branch
    // as merged, without its changes.
    const begun = inGitDir.filter((name) => ENDED_BY_RESET.includes(name));
    const isOfWork = begun.every((name) => (entryAt(join(repository.gitDir, name))?.mtimeMs ?? 0) >= since);
    const endsAll = !isGitUnderWay(inGitDir.filter((name) => !begun.includes(name)));
    if (isOfWork && endsAll && entries.length === changes.length) {
      const environment = await withoutOwnFilters(repository).catch(() => undefined);
      if (environment) await runGit(["reset", "-q"], repoRoot, { environment });
    }
    return;
  }
  if (entries.length === 0) return;
  const update = await runGit(["update-index", "-z", "--index-info"], repoRoot, { input: entries });
  if (!update.ok) log("checkpoint", "o índice ficou como estava:", update.stderr.trim());
}
