/*
 * Describes the PATCH call that changes an environment. The environment is found by `env` in the
 * path, and a 200 returns it as a `FeatureFlagEnvironment`, the same model that creation returns.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The changes go under `FeatureFlagEnvironmentUpdateRequest`, apart from the `env` that selects
 * the target.
 */
export const UpdateFeatureFlagEnvironmentRequest = object({
  env: string,
  "X-On-Behalf-Of": optional(string),
  FeatureFlagEnvironmentUpdateRequest: components.FeatureFlagEnvironmentUpdateRequest,
});
export interface UpdateFeatureFlagEnvironmentRequest
  extends InputOf<typeof UpdateFeatureFlagEnvironmentRequest> {}

/** Changes an environment. */
export const flagsEnvironmentsUpdate = endpoint({
  id: "updateFeatureFlagEnvironment",
  at: "PATCH /api/v1/flags/environments/{env}",
  request: UpdateFeatureFlagEnvironmentRequest,
  answers: answer(200, components.FeatureFlagEnvironment),
  errors: typed([400, 401, 403, 404], errors.FeatureFlagError),
});
