/*
 * Describes the PUT call that attaches a repository to a session, with both ids in the path and a
 * SessionRepositoryModel as the answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * Session ids are strings and repository ids are integers. Further details go in the nested
 * PutSessionRepositoryRequest, so they must not be placed beside the ids.
 */
export const AddSessionGitHubRepositoryRequest = object({
  session_id: string,
  repository_id: integer,
  "X-On-Behalf-Of": optional(string),
  PutSessionRepositoryRequest: components.PutSessionRepositoryRequest,
});
export interface AddSessionGitHubRepositoryRequest
  extends InputOf<typeof AddSessionGitHubRepositoryRequest> {}

/** Clones a connected repository into a session. */
export const sandboxGithubAddSessionRepository = endpoint({
  id: "addSessionGitHubRepository",
  at: "PUT /api/v1/sandbox/sessions/{session_id}/github/repositories/{repository_id}",
  request: AddSessionGitHubRepositoryRequest,
  answers: answer(200, components.SessionRepositoryModel),
  errors: typed([422], errors.HTTPValidationError),
});
