/*
 * Describes the GET call that evaluates an environment's flags for an identity. It accepts two
 * outcomes: a 200 whose body comes with its headers, and a 304 without content for flags that are
 * unchanged. It names its own `security` scheme, as does the variant with traits.
 */
import { answerWithHeaders, headers, noContent } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string, type ValueOf } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

export const EvaluateFeatureFlagsRequest = object({
  env: string,
  identity: optional(string),
  "X-On-Behalf-Of": optional(string),
});
export interface EvaluateFeatureFlagsRequest extends InputOf<typeof EvaluateFeatureFlagsRequest> {}

/**
 * `Result` is optional, so callers must check for it before they read flags.
 */
export const EvaluateFeatureFlagsResponse = object({
  Headers: headers,
  Result: optional(components.FeatureFlagEvaluateResponse),
});
/**
 * `ValueOf` gives the type of what is read, where requests use `InputOf`.
 */
export interface EvaluateFeatureFlagsResponse extends ValueOf<typeof EvaluateFeatureFlagsResponse> {}

/** The flags as an identity sees them in an environment; nothing when they are unchanged. */
export const flagsEnvironmentsEvaluate = endpoint({
  id: "evaluateFeatureFlags",
  at: "GET /api/v1/flags/environments/{env}/evaluate",
  request: EvaluateFeatureFlagsRequest,
  security: ["evaluationKeyAuth"],
  answers: [answerWithHeaders(200, EvaluateFeatureFlagsResponse), noContent(304)],
  errors: typed([401], errors.FeatureFlagError),
});
