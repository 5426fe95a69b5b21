/*
 * Describes the POST call that evaluates an environment's flags for an identity given with its
 * traits. It shares its path and `evaluationKeyAuth` with the GET variant, but declares just a 200
 * answer, without headers or a 304.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The required `FeatureFlagEvaluateRequest` holds the input; `env` fills the path slot.
 */
export const EvaluateFeatureFlagsWithTraitsRequest = object({
  env: string,
  "X-On-Behalf-Of": optional(string),
  FeatureFlagEvaluateRequest: components.FeatureFlagEvaluateRequest,
});
export interface EvaluateFeatureFlagsWithTraitsRequest
  extends InputOf<typeof EvaluateFeatureFlagsWithTraitsRequest> {}

/** The flags as an identity with these traits sees them in an environment. */
export const flagsEnvironmentsEvaluateWithTraits = endpoint({
  id: "evaluateFeatureFlagsWithTraits",
  at: "POST /api/v1/flags/environments/{env}/evaluate",
  request: EvaluateFeatureFlagsWithTraitsRequest,
  security: ["evaluationKeyAuth"],
  answers: answer(200, components.FeatureFlagEvaluateResponse),
  errors: typed([400, 401], errors.FeatureFlagError),
});
