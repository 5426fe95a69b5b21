/*
 * Describes the POST call for a session's pull request; creating and updating share the single 200
 * answer, so the status does not tell which of them took place.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The path carries only session_id, so the details of the pull request belong in the nested
 * GitHubPullRequestRequest.
 */
export const CreateOrUpdateSessionPullRequestRequest = object({
  session_id: string,
  "X-On-Behalf-Of": optional(string),
  GitHubPullRequestRequest: components.GitHubPullRequestRequest,
});
export interface CreateOrUpdateSessionPullRequestRequest
  extends InputOf<typeof CreateOrUpdateSessionPullRequestRequest> {}

/** Opens the pull request of a branch, or brings it up to date. */
export const sandboxGithubCreateOrUpdatePullRequest = endpoint({
  id: "createOrUpdateSessionPullRequest",
  at: "POST /api/v1/sandbox/sessions/{session_id}/github/pull-request",
  request: CreateOrUpdateSessionPullRequestRequest,
  answers: answer(200, components.GitHubPullRequestResult),
  errors: typed([422], errors.HTTPValidationError),
});
