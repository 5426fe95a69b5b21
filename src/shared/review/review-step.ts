/** One edit of a file, as it was recorded. */
export type ReviewStep =
  /** A unified diff. */
  | { kind: "patch"; patch: string }
  /** The whole file was written; what it held before is lost. */
  | { kind: "wrote"; after: string }
  /** The whole file before and after. */
  | { kind: "snapshot"; before: string; after: string }
  /** One piece of text took another's place. */
  | { kind: "fragment"; before: string; after: string };

/** A file before the edits and as it is now. */
export interface ReviewFile {
  before: string;
  after: string;
}
