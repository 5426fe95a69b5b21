/*
 * Describes the GET call that lists the repositories attached to one session, decoded as
 * SessionRepositoryManifest and not as the RepositoryList of the account-wide calls.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * session_id narrows the call to one session and has to match the path placeholder.
 */
export const ListSessionGitHubRepositoriesRequest = object({
  session_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface ListSessionGitHubRepositoriesRequest
  extends InputOf<typeof ListSessionGitHubRepositoriesRequest> {}

/** The repositories of a session. */
export const sandboxGithubListSessionRepositories = endpoint({
  id: "listSessionGitHubRepositories",
  at: "GET /api/v1/sandbox/sessions/{session_id}/github/repositories",
  request: ListSessionGitHubRepositoriesRequest,
  answers: answer(200, components.SessionRepositoryManifest),
  errors: typed([422], errors.HTTPValidationError),
});
