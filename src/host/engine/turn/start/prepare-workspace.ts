/*
 * Settles where a new session works before its agent is spawned. A worktree request returns early
 * with the matching folder in a new copy, so it doesn't reach the switch below. Otherwise the
 * given folder is kept, and its branch is switched or created when another one was asked for.
 */
import type { GitPrep } from "../../../../shared/git/repo-info.ts";
import { t } from "../../../../shared/language/ui-language.ts";
import { baseNameProblem, branchExists, generatedBranchName } from "../../../git/branch-names.ts";
import { createBranch, createWorktree, switchBranch } from "../../../git/branches.ts";
import { sameFolderIn } from "../../../git/linked-worktrees.ts";
import { repoInfo } from "../../../git/repository.ts";

/** Answers the folder that a new session works in. Outside a repository there is nothing to prepare. */
export async function prepareWorkspace(folder: string, git: GitPrep, stop?: AbortSignal): Promise<string> {
  const repository = await repoInfo(folder, true);
  if (!repository) return folder;
  const branch = git.branch?.trim() ?? "";
  if (git.worktree) {
    const copy = await newWorktree(folder, branch, git.baseBranch?.trim() ?? "", stop);
    // The project may be a folder inside its repository.
    return sameFolderIn(copy, folder, repository.repoRoot);
  }
  // No branch, or the one already checked out, means no git command that could disturb the folder.
  if (branch === "" || branch === repository.currentBranch) return folder;
  if (await branchExists(folder, branch)) await switchBranch(folder, branch, stop);
  else await createBranch(folder, branch, stop);
  return folder;
}

async function newWorktree(
  folder: string,
  branch: string,
  base: string,
  stop: AbortSignal | undefined,
): Promise<string> {
  const problem = base === "" ? null : baseNameProblem(base);
  if (problem) {
    const detail = problem.toLowerCase();
    throw new Error(t(`Branch de origem inválida: ${detail}`, `Invalid source branch: ${detail}`));
  }
  // An empty or existing name gives way to a generated one: if “b” already exists, the worktree
  // gets another name instead of failing.
  const isFree = branch !== "" && !(await branchExists(folder, branch));
  return createWorktree(folder, isFree ? branch : await generatedBranchName(folder), base, stop);
}
