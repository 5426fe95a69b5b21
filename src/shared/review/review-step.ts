/** One edit of a file, as it was recorded. */
export type ReviewStep =
  /** A unified diff. */
  | { kind: "patch"; patch: string }
  /** The whole file was written; its earlier content is unknown. */
  | { kind: "wrote"; after: string }
  /** The whole file before and after. */
  | { kind: "snapshot"; before: string; after: string }
  /** A piece of text was replaced. */
  | { kind: "fragment"; before: string; after: string };

/** A file before the edits and as it is now. */
export interface ReviewFile {
  before: string;
  after: string;
}
