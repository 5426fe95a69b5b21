/*
 * Describes the DELETE call for a stored guardrails policy. Unlike the flag deletions, it answers
 * 200 with a body, read as `DeleteGuardrailsResponse`.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * `team_id` is optional and has no slot in the path.
 */
export const DeleteGuardrailsRequest = object({
  team_id: optional(string),
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteGuardrailsRequest extends InputOf<typeof DeleteGuardrailsRequest> {}

/** Deletes one stored policy. */
export const guardrailsDeleteGuardrails = endpoint({
  id: "deleteGuardrails",
  at: "DELETE /api/v1/llm/guardrails",
  request: DeleteGuardrailsRequest,
  answers: answer(200, components.DeleteGuardrailsResponse),
});
