import {
  type InputOf,
  integer,
  list,
  nullable,
  object,
  optional,
  string,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";

/** One file of the workspace. */
export const WorkspaceFile = object({
  path: string,
  size: withDefault(integer, 0),
  etag: optional(nullable(string)),
});
export interface WorkspaceFile extends ValueOf<typeof WorkspaceFile> {}

/** A session's workspace files. */
export const WorkspaceManifest = object({
  session_id: string,
  files: optional(list(WorkspaceFile)),
  paths: optional(list(string)),
});
export interface WorkspaceManifest extends ValueOf<typeof WorkspaceManifest> {}

/** Asks for files of a workspace as one archive. */
export const WorkspaceArchiveRequest = object({
  paths: optional(list(string)),
});
export interface WorkspaceArchiveRequest extends InputOf<typeof WorkspaceArchiveRequest> {}
