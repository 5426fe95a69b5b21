/*
 * Describes the call that puts one file's raw bytes at a path inside a sandbox session. A 200 is
 * read as a map of strings, and a 422 is tied to the typed validation error.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { fileContent } from "../lib/files.ts";
import { type InputOf, map, nullable, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The keys session_id and file_path must stay spelled like the placeholders in the endpoint's
 * path. The token may be left out or given as null.
 */
export const UploadWorkspaceFileRequest = object({
  session_id: string,
  file_path: string,
  session_token: optional(nullable(string)),
  "X-On-Behalf-Of": optional(string),
  RequestBody: optional(fileContent),
});
export interface UploadWorkspaceFileRequest extends InputOf<typeof UploadWorkspaceFileRequest> {}

/** Stores one file in a session's workspace. */
export const sandboxUploadFile = endpoint({
  id: "uploadWorkspaceFile",
  at: "PUT /api/v1/sandbox/sessions/{session_id}/workspace/files/{file_path}",
  request: UploadWorkspaceFileRequest,
  sends: "application/octet-stream",
  answers: answer(200, map(string)),
  errors: typed([422], errors.HTTPValidationError),
});
