/*
 * Describes a POST call that sends a WorkspaceArchiveRequest and gets its answer as a stream, not
 * as a decoded object; the accept type and the streamed type are the same and must change
 * together.
 */
import { stream } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, nullable, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * session_id fills the path placeholder, and session_token may be absent or null, so code that
 * reads it must handle both.
 */
export const DownloadWorkspaceArchiveRequest = object({
  session_id: string,
  session_token: optional(nullable(string)),
  "X-On-Behalf-Of": optional(string),
  WorkspaceArchiveRequest: components.WorkspaceArchiveRequest,
});
export interface DownloadWorkspaceArchiveRequest extends InputOf<typeof DownloadWorkspaceArchiveRequest> {}

/** Chosen paths of a session's workspace, as a ZIP archive. */
export const sandboxDownloadArchive = endpoint({
  id: "downloadWorkspaceArchive",
  at: "POST /api/v1/sandbox/sessions/{session_id}/workspace/archive",
  request: DownloadWorkspaceArchiveRequest,
  accept: "application/zip",
  answers: stream("application/zip"),
  errors: typed([422], errors.HTTPValidationError),
});
