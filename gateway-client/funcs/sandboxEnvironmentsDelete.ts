/*
 * Describes the DELETE call for one environment, which yields no content on 204 and a typed
 * validation error on 422.
 */
import { noContent } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";

/**
 * environment_id is an integer, unlike the string session_id of the session calls, and its key
 * must match the path placeholder.
 */
export const DeleteSandboxEnvironmentRequest = object({
  environment_id: integer,
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteSandboxEnvironmentRequest extends InputOf<typeof DeleteSandboxEnvironmentRequest> {}

/** Deletes an environment. */
export const sandboxEnvironmentsDelete = endpoint({
  id: "deleteSandboxEnvironment",
  at: "DELETE /api/v1/sandbox/environments/{environment_id}",
  request: DeleteSandboxEnvironmentRequest,
  answers: noContent(204),
  errors: typed([422], errors.HTTPValidationError),
});
