/*
 * Describes the GET call that reads a single environment by its integer id and decodes the 200
 * answer as EnvironmentModel, the same model that creating and updating return.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * environment_id is required because it fills the placeholder, so id 7 gives
 * /api/v1/sandbox/environments/7.
 */
export const GetSandboxEnvironmentRequest = object({
  environment_id: integer,
  "X-On-Behalf-Of": optional(string),
});
export interface GetSandboxEnvironmentRequest extends InputOf<typeof GetSandboxEnvironmentRequest> {}

/** One environment. */
export const sandboxEnvironmentsGet = endpoint({
  id: "getSandboxEnvironment",
  at: "GET /api/v1/sandbox/environments/{environment_id}",
  request: GetSandboxEnvironmentRequest,
  answers: answer(200, components.EnvironmentModel),
  errors: typed([422], errors.HTTPValidationError),
});
