/** One path that differs from the last commit, as git reports it. */
export interface CommitChange {
  /** Relative to the top of the working tree, with "/" between its parts. */
  path: string;
  /** Set for a renamed or copied file: its old path. */
  from?: string;
  /** Git's status letters; a blank means no change on that side, "?" a path that is new to git. */
  indexStatus: string;
  worktreeStatus: string;
  staged: boolean;
  unstaged: boolean;
  untracked: boolean;
  conflict: boolean;
}

/** All changes that could be committed now. */
export interface CommitScope {
  repoRoot: string;
  /** The requested folder's path relative to the root, as in a change's path; "" for the root. */
  folder: string;
  /** "" when no branch is checked out. */
  branch: string;
  /** null on a branch without a commit. */
  head: string | null;
  /** As far as is known here, the branch on the server has all commits of this one. */
  isPublished: boolean;
  /** Identifies everything that a commit depends on; sent back with each preview and commit. */
  snapshot: string;
  changes: CommitChange[];
  /** Why nothing can be committed now. */
  blockedReason?: string;
  /** A commit is in progress, and these changes are those from before it. */
  isCommitting?: boolean;
}

export interface CommitSelectionItem {
  path: string;
  /** Whether the staged version or the one on the disk is meant. */
  source: "staged" | "workingTree";
}

export interface CommitPreview {
  patch: string;
  truncated: boolean;
}

export interface CommitResult {
  committed: boolean;
  /** Set together with `branch` if there is a new commit. */
  sha?: string;
  branch?: string;
  /** Set when something failed, possibly after the commit was made. */
  error?: string;
  /** Set if the commit was to be pushed too. */
  pushed?: boolean;
}
