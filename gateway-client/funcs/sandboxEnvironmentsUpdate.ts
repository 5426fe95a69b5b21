/*
 * Describes the PUT call that overwrites one environment and returns it as an EnvironmentModel.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * environment_id selects the target through the path, while SaveEnvironmentRequest carries the new
 * settings in the same schema as for creation, so there is no separate form for a partial change.
 */
export const UpdateSandboxEnvironmentRequest = object({
  environment_id: integer,
  "X-On-Behalf-Of": optional(string),
  SaveEnvironmentRequest: components.SaveEnvironmentRequest,
});
export interface UpdateSandboxEnvironmentRequest extends InputOf<typeof UpdateSandboxEnvironmentRequest> {}

/** Replaces an environment's settings. */
export const sandboxEnvironmentsUpdate = endpoint({
  id: "updateSandboxEnvironment",
  at: "PUT /api/v1/sandbox/environments/{environment_id}",
  request: UpdateSandboxEnvironmentRequest,
  answers: answer(200, components.EnvironmentModel),
  errors: typed([422], errors.HTTPValidationError),
});
