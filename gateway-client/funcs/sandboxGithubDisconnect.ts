/*
 * Describes the DELETE call that ends the GitHub connection, accepting any media type because a
 * 204 answer has no body.
 */
import { noContent } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";

/**
 * No id is taken, as the path names no particular connection.
 */
export const DisconnectGitHubAccountRequest = object({
  "X-On-Behalf-Of": optional(string),
});
export interface DisconnectGitHubAccountRequest extends InputOf<typeof DisconnectGitHubAccountRequest> {}

/** Ends the connection and has GitHub revoke its token. */
export const sandboxGithubDisconnect = endpoint({
  id: "disconnectGitHubAccount",
  at: "DELETE /api/v1/sandbox/github/oauth/connections",
  request: DisconnectGitHubAccountRequest,
  accept: "*/*",
  answers: noContent(204),
});
