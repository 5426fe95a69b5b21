/*
 * Describes the POST call that replaces an environment's evaluation key. The result pairs the
 * response headers with the body, so callers find the new key's data under `Result`. The previous
 * key ends with this call, so its users need the new one.
 */
import { answerWithHeaders, headers } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string, type ValueOf } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The environment is the one required entry; there is no body to fill in.
 */
export const GenerateFeatureFlagEvaluationKeyRequest = object({
  env: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GenerateFeatureFlagEvaluationKeyRequest
  extends InputOf<typeof GenerateFeatureFlagEvaluationKeyRequest> {}

/**
 * `Result` is required here, unlike in the evaluate call, which can come back without one.
 */
export const GenerateFeatureFlagEvaluationKeyResponse = object({
  Headers: headers,
  Result: components.FeatureFlagEvaluationKeyResponse,
});
export interface GenerateFeatureFlagEvaluationKeyResponse
  extends ValueOf<typeof GenerateFeatureFlagEvaluationKeyResponse> {}

/** Makes a new key for reading an environment's flags; the old one ends. */
export const flagsEnvironmentsGenerateEvaluationKey = endpoint({
  id: "generateFeatureFlagEvaluationKey",
  at: "POST /api/v1/flags/environments/{env}/evaluation-key",
  request: GenerateFeatureFlagEvaluationKeyRequest,
  answers: answerWithHeaders(200, GenerateFeatureFlagEvaluationKeyResponse),
  errors: typed([401, 403, 404], errors.FeatureFlagError),
});
