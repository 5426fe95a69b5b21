/*
 * Joins the commit requests and the GitHub requests in one subsystem around a single Worktrees
 * object, so both work on the same state. Its callback passes the root of a repository on to the
 * desktop through `tell`. On start the recent folders are listed first and then settled; `finish`
 * hands its argument straight to the same object.
 */
import type { Subsystem } from "../../host/bridge/subsystem.ts";
import { commitRequests } from "../../host/git/selective-commit/commit-requests.ts";
import { Worktrees } from "../../host/git/selective-commit/worktrees.ts";
import { reconstructReviewFile } from "../../host/review/reconstruct-file.ts";
import { listRecentDirs } from "../../host/sessions/recent-folders.ts";
import { type JsonRecord, str } from "../../shared/text/json-values.ts";
import { generateCommitMessage } from "../completions/commit-message.ts";
import type { Desktop } from "../desktop.ts";
import { githubRequests } from "./github/github-requests.ts";

/** Requests from the agent's changes to a commit and its pull request. */
export function changes({ analytics, tell }: Pick<Desktop, "analytics" | "tell">): Subsystem {
  const worktrees = new Worktrees((repoRoot) => tell({ kind: "repository-changed", repoRoot }));
  return {
    // In the background, so that the window does not wait.
    finish: (impatience) => worktrees.finish(impatience),
    start: () => void listRecentDirs().then((folders) => worktrees.settle(folders)),
    requests: {
      ...commitRequests(worktrees, generateCommitMessage),
      ...githubRequests({ analytics, worktrees }),
      "app/files/review": async ({ cwd, path, steps }: JsonRecord) => {
        const file = await reconstructReviewFile(str(cwd), str(path), steps);
        // Without a reconstructed file the answer is an empty object and no error, so the caller
        // has to look for `file`.
        return file ? { file } : {};
      },
    },
  };
}
