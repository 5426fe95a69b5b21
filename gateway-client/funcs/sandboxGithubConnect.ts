/*
 * Describes the POST call that creates the GitHub connection, answering 201 with a Connection;
 * reading and ending the connection use the same path with GET and DELETE.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * ConnectRequest is required, while the other field may be left out.
 */
export const ConnectGitHubAccountRequest = object({
  "X-On-Behalf-Of": optional(string),
  ConnectRequest: components.ConnectRequest,
});
export interface ConnectGitHubAccountRequest extends InputOf<typeof ConnectGitHubAccountRequest> {}

/** Completes the connection of the caller's GitHub account. */
export const sandboxGithubConnect = endpoint({
  id: "connectGitHubAccount",
  at: "POST /api/v1/sandbox/github/oauth/connections",
  request: ConnectGitHubAccountRequest,
  answers: answer(201, components.Connection),
  errors: typed([422], errors.HTTPValidationError),
});
