/*
 * Describes the GET call that reads the guardrails in force for the caller, returned as a
 * `GetGuardrailsResponse` on 200.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * No team can be named here, in contrast to the delete call on the same path.
 */
export const GetGuardrailsRequest = object({
  "X-On-Behalf-Of": optional(string),
});
export interface GetGuardrailsRequest extends InputOf<typeof GetGuardrailsRequest> {}

/** The guardrails that apply to the caller, as one list. */
export const guardrailsGetGuardrails = endpoint({
  id: "getGuardrails",
  at: "GET /api/v1/llm/guardrails",
  request: GetGuardrailsRequest,
  answers: answer(200, components.GetGuardrailsResponse),
});
