import {
  boolean,
  enumeration,
  integer,
  list,
  literal,
  nullable,
  object,
  optional,
  string,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";

/** What a file was uploaded for. */
export const Purpose = enumeration({
  Assistants: "assistants",
  Batch: "batch",
  FineTune: "fine-tune",
  Vision: "vision",
  UserData: "user_data",
  Evals: "evals",
});
export type Purpose = ValueOf<typeof Purpose>;

/** Whether an uploaded file is ready for use. */
export const FileStatus = enumeration({ Uploaded: "uploaded", Processed: "processed", Error: "error" });
export type FileStatus = ValueOf<typeof FileStatus>;

/** One uploaded file. */
export const FileT = object({
  id: string,
  object: withDefault(literal("file"), "file"),
  bytes: integer,
  created_at: integer,
  expires_at: optional(nullable(integer)),
  filename: string,
  purpose: Purpose,
  status: optional(FileStatus),
  status_details: optional(string),
});
export interface FileT extends ValueOf<typeof FileT> {}

/** One page of files. */
export const FileList = object({
  object: literal("list"),
  data: list(FileT),
  first_id: optional(string),
  last_id: optional(string),
  has_more: boolean,
});
export interface FileList extends ValueOf<typeof FileList> {}

/** The confirmation that a file was deleted. */
export const FileDeletionStatus = object({
  id: string,
  object: literal("file"),
  deleted: boolean,
});
export interface FileDeletionStatus extends ValueOf<typeof FileDeletionStatus> {}
