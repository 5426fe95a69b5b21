import { t } from "../../../shared/language/ui-language.ts";
import { pushBranch } from "../branches.ts";
import { runGit } from "../command/run-git.ts";
import { repositoryFolders } from "../repository.ts";

/** Pushes exactly this commit of this branch; throws when it is no longer the one that the person sees. */
export async function pushCommitted(
  dir: string,
  branch: string,
  sha: string,
  stop: AbortSignal,
): Promise<void> {
  const [repository, current, head] = await Promise.all([
    repositoryFolders(dir),
    runGit(["symbolic-ref", "--quiet", "HEAD"], dir),
    runGit(["rev-parse", "--verify", "HEAD"], dir),
  ]);
  const isReviewed = current.stdout.trim() === `refs/heads/${branch}` && head.stdout.trim() === sha;
  if (!repository || !isReviewed) {
    throw new Error(
      t(
        "A branch ou o commit mudou. Reabra a revisão antes de publicar.",
        "The branch or commit changed. Reopen the review before pushing.",
      ),
    );
  }
  await pushBranch(dir, branch, { commit: sha, stop });
}
