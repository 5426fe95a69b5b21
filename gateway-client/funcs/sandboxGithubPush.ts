/*
 * Describes the POST call that pushes from a session to GitHub and decodes the 200 answer as
 * GitHubPushResult.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * session_id picks the session through the path; the particulars of the push go in the nested
 * GitHubPushRequest, which is required.
 */
export const PushSessionToGitHubRequest = object({
  session_id: string,
  "X-On-Behalf-Of": optional(string),
  GitHubPushRequest: components.GitHubPushRequest,
});
export interface PushSessionToGitHubRequest extends InputOf<typeof PushSessionToGitHubRequest> {}

/** Pushes a session's checkout to a branch. */
export const sandboxGithubPush = endpoint({
  id: "pushSessionToGitHub",
  at: "POST /api/v1/sandbox/sessions/{session_id}/github/push",
  request: PushSessionToGitHubRequest,
  answers: answer(200, components.GitHubPushResult),
  errors: typed([422], errors.HTTPValidationError),
});
