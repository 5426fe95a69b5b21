/*
 * Describes the PUT call that sends a guardrail policy and reads back an update response on status
 * 200.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The route has no placeholder, so no policy id goes into the path; the policy's data travels
 * under UpdateGuardrailsRequest.
 */
export const UpdateGuardrailsRequest = object({
  "X-On-Behalf-Of": optional(string),
  UpdateGuardrailsRequest: components.UpdateGuardrailsRequest,
});
export interface UpdateGuardrailsRequest extends InputOf<typeof UpdateGuardrailsRequest> {}

/** Replaces one stored policy. */
export const guardrailsUpdateGuardrails = endpoint({
  id: "updateGuardrails",
  at: "PUT /api/v1/llm/guardrails",
  request: UpdateGuardrailsRequest,
  answers: answer(200, components.UpdateGuardrailsResponse),
});
