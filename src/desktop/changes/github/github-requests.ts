/*
 * Answers the window's requests about a branch's pull request, its creation and the logs of failed
 * checks. Values from the request are checked here before the functions that run git and GitHub's
 * client get them. Creating goes through `worktrees.mutate` in a fixed order: find the
 * destination, push, then create. Expected failures come back as `ok: false` with a text.
 */
import { captureDesktopPullRequestCreateRequested } from "../../../host/analytics/desktop-analytics.ts";
import { type AnalyticsSink, boundSink } from "../../../host/analytics/events.ts";
import { pushBranch } from "../../../host/git/branches.ts";
import type { Worktrees } from "../../../host/git/selective-commit/worktrees.ts";
import type { BranchPullRequest, PullRequestCreated } from "../../../shared/git/pull-request.ts";
import type { Requests } from "../../../shared/protocol/requests.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asArray, type JsonRecord, str } from "../../../shared/text/json-values.ts";
import { isPositiveInteger } from "./gh-output.ts";
import {
  createPullRequest,
  failedCheckLogs,
  noDestinationMessage,
  pullRequestContext,
  pullRequestForBranch,
} from "./pull-requests.ts";

interface GitHubServices {
  analytics: AnalyticsSink;
  worktrees: Worktrees;
}

export function githubRequests({ analytics, worktrees }: GitHubServices) {
  return {
    "app/github/pullRequest": async (params: JsonRecord): Promise<BranchPullRequest> => {
      const [dir, branch] = [str(params.dir), str(params.branch)];
      return dir && branch ? pullRequestForBranch(dir, branch) : { available: false };
    },
    "app/github/createPullRequest": async (params: JsonRecord): Promise<PullRequestCreated> => {
      const [dir, branch] = [str(params.dir), str(params.branch)];
      if (!dir || !branch) return { ok: false, error: "Missing folder or branch." };
      const draft = params.draft === true;
      const pushOnly = params.pushOnly === true;
      // Push and creation run inside one `mutate` call; its `stop` is handed to the push alone.
      return worktrees.mutate(dir, async (stop) => {
        // Captured before anything can fail, so it counts requests, not created pull requests.
        // `pushOnly` outweighs `draft`.
        captureDesktopPullRequestCreateRequested(
          boundSink(analytics),
          pushOnly ? "manual" : draft ? "draft" : "ready",
        );
        // Looked up before the push, so that without a known destination nothing leaves the
        // machine.
        const context = await pullRequestContext(dir, branch);
        if (!context) return { ok: false, error: noDestinationMessage() };
        try {
          await pushBranch(dir, branch, { stop });
        } catch (error) {
          return { ok: false, error: errorMessage(error) };
        }
        const { repositoryUrl, headRef } = context;
        // The window gets what it needs to open the pull request by hand: the repository's address
        // and the head, with its owner for a fork.
        if (pushOnly) return { ok: true, repositoryUrl, headRef };
        const created = await createPullRequest(dir, context, { base: str(params.base), draft });
        return created.ok ? created : { ok: false, error: created.message };
      });
    },
    "app/github/checkLogs": async ({ dir, runIds }: JsonRecord) => {
      // [42, 42, 0, "7"] becomes [42, 42]; `failedCheckLogs` removes the repetition.
      const ids = (asArray(runIds) ?? []).filter(isPositiveInteger);
      return { log: str(dir) && ids.length > 0 ? await failedCheckLogs(str(dir), ids) : "" };
    },
  } satisfies Requests;
}
