/*
 * Describes the DELETE call that removes an environment, named by `env` in the path. A 204 brings
 * no body, so the caller learns of success from the status.
 */
import { noContent } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";

/**
 * `env` is required and fills the slot of the same name.
 */
export const DeleteFeatureFlagEnvironmentRequest = object({
  env: string,
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteFeatureFlagEnvironmentRequest
  extends InputOf<typeof DeleteFeatureFlagEnvironmentRequest> {}

/** Deletes an environment. */
export const flagsEnvironmentsDelete = endpoint({
  id: "deleteFeatureFlagEnvironment",
  at: "DELETE /api/v1/flags/environments/{env}",
  request: DeleteFeatureFlagEnvironmentRequest,
  answers: noContent(204),
  errors: typed([401, 403, 404], errors.FeatureFlagError),
});
