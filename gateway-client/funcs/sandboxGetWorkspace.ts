/*
 * Describes the GET call that reads a session's workspace as a WorkspaceManifest, which is decoded
 * data and not a stream as in the download calls.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, nullable, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * session_id is required for the path; session_token accepts a string, null or no value.
 */
export const GetWorkspaceRequest = object({
  session_id: string,
  session_token: optional(nullable(string)),
  "X-On-Behalf-Of": optional(string),
});
export interface GetWorkspaceRequest extends InputOf<typeof GetWorkspaceRequest> {}

/** The list of files in a session's workspace. */
export const sandboxGetWorkspace = endpoint({
  id: "getWorkspace",
  at: "GET /api/v1/sandbox/sessions/{session_id}/workspace",
  request: GetWorkspaceRequest,
  answers: answer(200, components.WorkspaceManifest),
  errors: typed([422], errors.HTTPValidationError),
});
