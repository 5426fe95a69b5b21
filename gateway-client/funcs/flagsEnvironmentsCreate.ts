/*
 * Describes the POST call that creates an environment for flags. A 201 returns it as a
 * `FeatureFlagEnvironment`, and 409 is among the statuses typed as `FeatureFlagError`.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * There is no `env` entry, as the path has no slot for one; what describes the new environment
 * goes under the component's key.
 */
export const CreateFeatureFlagEnvironmentRequest = object({
  "X-On-Behalf-Of": optional(string),
  FeatureFlagEnvironmentCreateRequest: components.FeatureFlagEnvironmentCreateRequest,
});
export interface CreateFeatureFlagEnvironmentRequest
  extends InputOf<typeof CreateFeatureFlagEnvironmentRequest> {}

/** Creates an environment, in which each flag has a state of its own. */
export const flagsEnvironmentsCreate = endpoint({
  id: "createFeatureFlagEnvironment",
  at: "POST /api/v1/flags/environments",
  request: CreateFeatureFlagEnvironmentRequest,
  answers: answer(201, components.FeatureFlagEnvironment),
  errors: typed([400, 401, 403, 409], errors.FeatureFlagError),
});
