/*
 * Describes the PATCH call that changes a flag itself and returns it as a `FeatureFlagDetail`. Its
 * state in an environment is set through a separate PUT call.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * `key` selects the flag, while the change goes under the required `FeatureFlagUpdateRequest`.
 */
export const UpdateFeatureFlagRequest = object({
  key: string,
  "X-On-Behalf-Of": optional(string),
  FeatureFlagUpdateRequest: components.FeatureFlagUpdateRequest,
});
export interface UpdateFeatureFlagRequest extends InputOf<typeof UpdateFeatureFlagRequest> {}

/** Changes a flag's description. */
export const flagsUpdate = endpoint({
  id: "updateFeatureFlag",
  at: "PATCH /api/v1/flags/{key}",
  request: UpdateFeatureFlagRequest,
  answers: answer(200, components.FeatureFlagDetail),
  errors: typed([400, 401, 403, 404], errors.FeatureFlagError),
});
