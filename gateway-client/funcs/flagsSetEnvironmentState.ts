/*
 * Describes the PUT call that sets one flag's state in one environment. The key and environment
 * together pick the state, and the reply pairs headers with the `FeatureFlagState`. Status 412 is
 * typed for a failed `If-Match` precondition.
 */
import { answerWithHeaders, headers } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string, type ValueOf } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * Without `If-Match` the request still fits the schema, but it then carries no guard against a
 * change made in between.
 */
export const SetFeatureFlagEnvironmentStateRequest = object({
  key: string,
  env: string,
  "If-Match": optional(string),
  "X-On-Behalf-Of": optional(string),
  FeatureFlagStateInput: components.FeatureFlagStateInput,
});
export interface SetFeatureFlagEnvironmentStateRequest
  extends InputOf<typeof SetFeatureFlagEnvironmentStateRequest> {}

/**
 * Callers read the state from `Result`, not from the top level.
 */
export const SetFeatureFlagEnvironmentStateResponse = object({
  Headers: headers,
  Result: components.FeatureFlagState,
});
export interface SetFeatureFlagEnvironmentStateResponse
  extends ValueOf<typeof SetFeatureFlagEnvironmentStateResponse> {}

/** Sets a flag's state in one environment; `ifMatch` guards against a change in between. */
export const flagsSetEnvironmentState = endpoint({
  id: "setFeatureFlagEnvironmentState",
  at: "PUT /api/v1/flags/{key}/environments/{env}",
  request: SetFeatureFlagEnvironmentStateRequest,
  answers: answerWithHeaders(200, SetFeatureFlagEnvironmentStateResponse),
  errors: typed([400, 401, 403, 404, 409, 412], errors.FeatureFlagError),
});
