/*
 * Describes the GET call that reads the GitHub connection, wrapped in a ConnectionEnvelope where
 * sandboxGithubConnect returns a bare Connection.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { boolean, type InputOf, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * verify defaults to false, so a caller that wants the connection tested has to pass true
 * explicitly.
 */
export const GetGitHubConnectionRequest = object({
  verify: withDefault(boolean, false),
  "X-On-Behalf-Of": optional(string),
});
export interface GetGitHubConnectionRequest extends InputOf<typeof GetGitHubConnectionRequest> {}

/** The caller's GitHub connection, tested if wanted. */
export const sandboxGithubGetConnection = endpoint({
  id: "getGitHubConnection",
  at: "GET /api/v1/sandbox/github/oauth/connections",
  request: GetGitHubConnectionRequest,
  answers: answer(200, components.ConnectionEnvelope),
  errors: typed([422], errors.HTTPValidationError),
});
