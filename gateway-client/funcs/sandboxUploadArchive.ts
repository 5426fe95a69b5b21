/*
 * Describes the PUT call that uploads a ZIP archive, sent as application/zip, and decodes the 200
 * answer as a map with string values.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { fileContent } from "../lib/files.ts";
import { type InputOf, map, nullable, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";

/**
 * RequestBody holds the archive as file content and is optional in the schema, so the type does
 * not force a caller to supply one.
 */
export const UploadWorkspaceArchiveRequest = object({
  session_id: string,
  session_token: optional(nullable(string)),
  "X-On-Behalf-Of": optional(string),
  RequestBody: optional(fileContent),
});
export interface UploadWorkspaceArchiveRequest extends InputOf<typeof UploadWorkspaceArchiveRequest> {}

/** Unpacks a ZIP archive into a session's workspace. */
export const sandboxUploadArchive = endpoint({
  id: "uploadWorkspaceArchive",
  at: "PUT /api/v1/sandbox/sessions/{session_id}/workspace/archive",
  request: UploadWorkspaceArchiveRequest,
  sends: "application/zip",
  answers: answer(200, map(string)),
  errors: typed([422], errors.HTTPValidationError),
});
