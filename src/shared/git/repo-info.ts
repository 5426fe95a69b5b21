export interface GitHubRemote {
  owner: string;
  repository: string;
  url: string;
}

export interface RepoInfo {
  repoRoot: string;
  /** The abbreviated commit, or "HEAD", when the head is detached. */
  currentBranch: string;
  isDetached: boolean;
  isDirty: boolean;
  isWorktree: boolean;
  remote?: GitHubRemote;
}

/** How a new session prepares its folder. */
export interface GitPrep {
  worktree: boolean;
  branch?: string;
  baseBranch?: string;
}
