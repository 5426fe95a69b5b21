/*
 * Describes the GET call that fetches one workspace file as a stream of octets, with only 422
 * typed as an error.
 */
import { stream } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, nullable, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";

/**
 * session_id and file_path are the two path placeholders and are required; session_token may be
 * left out or given as null.
 */
export const DownloadWorkspaceFileRequest = object({
  session_id: string,
  file_path: string,
  session_token: optional(nullable(string)),
  "X-On-Behalf-Of": optional(string),
});
export interface DownloadWorkspaceFileRequest extends InputOf<typeof DownloadWorkspaceFileRequest> {}

/** One file of a session's workspace. */
export const sandboxDownloadFile = endpoint({
  id: "downloadWorkspaceFile",
  at: "GET /api/v1/sandbox/sessions/{session_id}/workspace/files/{file_path}",
  request: DownloadWorkspaceFileRequest,
  accept: "application/octet-stream",
  answers: stream("application/octet-stream"),
  errors: typed([422], errors.HTTPValidationError),
});
