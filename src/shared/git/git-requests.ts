import type { Method, Nothing } from "../protocol/method.ts";
import type { ReviewFile, ReviewStep } from "../review/review-step.ts";
import type { CommitPreview, CommitResult, CommitScope, CommitSelectionItem } from "./commit-selection.ts";
import type { BranchPullRequest, PullRequestCreated } from "./pull-request.ts";
import type { RepoChange, RepoCommit } from "./repo-review.ts";

interface Selected {
  dir: string;
  /** From the scope in which the changes were selected. */
  snapshot: string;
  selection: CommitSelectionItem[];
}

/** Requests from the changes in a folder to its commit and pull request. */
export interface GitMethods {
  /** Leaves out the commits that a remote's branch `published` had at the last fetch. */
  "git/commits": Method<
    { cwd: string; range?: string; published?: string; limit?: number },
    { commits: RepoCommit[] }
  >;
  "git/changes": Method<{ cwd: string; range: string }, { changes: RepoChange[] }>;
  "git/fileAt": Method<{ cwd: string; rev: string; path: string }, { content: string | null }>;
  "app/git/inspect": Method<{ dir: string }, CommitScope>;
  "app/git/preview": Method<Selected, CommitPreview>;
  /** Without a model, the person's usual one is used. */
  "app/git/generateMessage": Method<Selected & { model?: string }, { message: string }>;
  "app/git/commit": Method<Selected & { message: string; push?: boolean }, CommitResult>;
  /** Stops a running commit and its hooks, as Ctrl+C would. */
  "app/git/stop": Method<{ dir: string }, Nothing>;
  "app/git/push": Method<
    { dir: string; branch: string; sha: string },
    { ok: true } | { ok: false; error: string }
  >;
  /** Without `file` when the earlier text can't be rebuilt. */
  "app/files/review": Method<{ cwd: string; path: string; steps: ReviewStep[] }, { file?: ReviewFile }>;
  "app/github/pullRequest": Method<{ dir: string; branch: string }, BranchPullRequest>;
  "app/github/createPullRequest": Method<
    { dir: string; branch: string; base?: string; draft?: boolean; pushOnly?: boolean },
    PullRequestCreated
  >;
  /** Only opens https addresses. */
  "app/links/open": Method<
    { url: string; pullRequestTarget?: "existing" | "create_form"; execution?: "local" | "cloud" },
    { ok: boolean }
  >;
  "app/github/notify": Method<
    { sessionId: string; repository: string } & (
      | { kind: "checks-failed" | "checks-passed" | "review-comments"; number: number; count?: number }
      | { kind: "create-failed"; detail: string }
    ),
    Nothing
  >;
  "app/github/checkLogs": Method<{ dir: string; runIds: number[] }, { log: string }>;
}
