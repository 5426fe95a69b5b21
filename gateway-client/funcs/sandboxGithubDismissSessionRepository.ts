/*
 * Describes the DELETE call that takes one repository off a session, using the same path as the
 * PUT in sandboxGithubAddSessionRepository and returning no content.
 */
import { noContent } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * Besides the two ids for the path, this DELETE requires a nested DismissSessionRepositoryRequest,
 * so the ids alone do not make a valid request.
 */
export const DismissSessionGitHubRepositoryRequest = object({
  session_id: string,
  repository_id: integer,
  "X-On-Behalf-Of": optional(string),
  DismissSessionRepositoryRequest: components.DismissSessionRepositoryRequest,
});
export interface DismissSessionGitHubRepositoryRequest
  extends InputOf<typeof DismissSessionGitHubRepositoryRequest> {}

/** Removes a repository whose clone failed from a session. */
export const sandboxGithubDismissSessionRepository = endpoint({
  id: "dismissSessionGitHubRepository",
  at: "DELETE /api/v1/sandbox/sessions/{session_id}/github/repositories/{repository_id}",
  request: DismissSessionGitHubRepositoryRequest,
  answers: noContent(204),
  errors: typed([422], errors.HTTPValidationError),
});
