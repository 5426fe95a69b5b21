export interface RepoCommit {
  sha: string;
  short: string;
  author: string;
  /** ISO 8601, in the author's time zone. */
  date: string;
  subject: string;
}

/** One file that a range of commits changed. */
export interface RepoChange {
  status: "added" | "deleted" | "modified" | "renamed";
  path: string;
  /** Set for a renamed file: its old path. */
  from?: string;
  /** Lines; both absent for binary files. */
  added?: number;
  removed?: number;
}
