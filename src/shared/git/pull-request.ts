export interface PullRequestSummary {
  number: number;
  url?: string;
  state?: string;
  draft: boolean;
  headBranch?: string;
  baseBranch?: string;
  updatedAt?: string;
  headOwner?: string;
  headRepository?: string;
}

export interface FailedCheck {
  name: string;
  /** The workflow run whose log contains the reason. */
  runId?: number;
}

export interface CheckSummary {
  passed: number;
  failed: number;
  pending: number;
  skipped: number;
  canceled: number;
  total: number;
  failures: FailedCheck[];
}

export interface ReviewComment {
  id: number;
  author: string;
  body: string;
  path?: string;
  line?: number;
  createdAt?: string;
}

/** A branch's pull request and its state. */
export type BranchPullRequest =
  | {
      available: false;
      /** The command-line client is not installed. */
      clientMissing?: true;
      /** The client is installed, but not signed in. */
      signInMissing?: true;
    }
  | {
      available: true;
      owner: string;
      repository: string;
      defaultBranch?: string;
      repositoryUrl: string;
      headRef: string;
      pullRequest?: PullRequestSummary;
      checks?: CheckSummary;
      /** null when they could not be read. */
      reviewComments: ReviewComment[] | null;
    };

export type PullRequestCreated =
  | { ok: true; url: string }
  | { ok: true; repositoryUrl: string; headRef: string }
  | { ok: false; error: string };
