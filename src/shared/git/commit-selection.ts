/** One path that differs from the last commit, as git reports it. */
export interface CommitChange {
  /** Relative to the top of the working tree, with "/" between its parts. */
  path: string;
  /** Only of a renamed or copied file: where it came from. */
  from?: string;
  /** Git's own letters; a blank says that there is no change on that side, "?" that the path is new to git. */
  indexStatus: string;
  worktreeStatus: string;
  staged: boolean;
  unstaged: boolean;
  untracked: boolean;
  conflict: boolean;
}

/** All that could be committed now. */
export interface CommitScope {
  repoRoot: string;
  /** Where the folder that was asked about lies below the root, as in a change's path; "" for the root itself. */
  folder: string;
  /** "" when no branch is checked out. */
  branch: string;
  /** null on a branch without a commit. */
  head: string | null;
  /** The branch's copy on the server, as far as it is known here, ends in the same commit. */
  isPublished: boolean;
  /** Stands for everything that a commit would depend on; goes back with each preview and commit. */
  snapshot: string;
  changes: CommitChange[];
  /** Why nothing can be committed now. */
  blockedReason?: string;
}

export interface CommitSelectionItem {
  path: string;
  /** The version that the index holds, or the one on disk. */
  source: "staged" | "workingTree";
}

export interface CommitPreview {
  patch: string;
  truncated: boolean;
}

export interface CommitResult {
  committed: boolean;
  /** With `branch`, exactly when there is a new commit. */
  sha?: string;
  branch?: string;
  /** Present whenever something failed, also after the commit was made. */
  error?: string;
  /** Present when the commit was to be published too. */
  pushed?: boolean;
}
