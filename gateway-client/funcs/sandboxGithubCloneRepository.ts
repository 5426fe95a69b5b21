/*
 * Describes the POST call that makes a read clone in a session and decodes the 200 answer as
 * GitHubReadCloneResult.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The path identifies the session only, unlike that of sandboxGithubAddSessionRepository, so what
 * to clone has to be given inside the nested GitHubReadCloneRequest.
 */
export const CloneGitHubRepositoryIntoSessionRequest = object({
  session_id: string,
  "X-On-Behalf-Of": optional(string),
  GitHubReadCloneRequest: components.GitHubReadCloneRequest,
});
export interface CloneGitHubRepositoryIntoSessionRequest
  extends InputOf<typeof CloneGitHubRepositoryIntoSessionRequest> {}

/** Clones one commit of a connected repository into a session's workspace. */
export const sandboxGithubCloneRepository = endpoint({
  id: "cloneGitHubRepositoryIntoSession",
  at: "POST /api/v1/sandbox/sessions/{session_id}/github/read-clone",
  request: CloneGitHubRepositoryIntoSessionRequest,
  answers: answer(200, components.GitHubReadCloneResult),
  errors: typed([422], errors.HTTPValidationError),
});
