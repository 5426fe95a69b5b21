/*
 * Describes the DELETE call that revokes an environment's evaluation key. It uses the same path as
 * the POST that generates one, but answers 204 without a body, so no replacement key comes back.
 */
import { noContent } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The key itself is not passed; `env` identifies whose key goes.
 */
export const RevokeFeatureFlagEvaluationKeyRequest = object({
  env: string,
  "X-On-Behalf-Of": optional(string),
});
export interface RevokeFeatureFlagEvaluationKeyRequest
  extends InputOf<typeof RevokeFeatureFlagEvaluationKeyRequest> {}

/** Revokes the key for reading an environment's flags. */
export const flagsEnvironmentsRevokeEvaluationKey = endpoint({
  id: "revokeFeatureFlagEvaluationKey",
  at: "DELETE /api/v1/flags/environments/{env}/evaluation-key",
  request: RevokeFeatureFlagEvaluationKeyRequest,
  answers: noContent(204),
  errors: typed([401, 403, 404], errors.FeatureFlagError),
});
