/*
 * Describes the GET call that lists the guardrails policies as they are stored, where the sibling
 * read on the shorter path returns what applies to the caller.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The schema has no team filter or paging entries.
 */
export const ListGuardrailsPoliciesRequest = object({
  "X-On-Behalf-Of": optional(string),
});
export interface ListGuardrailsPoliciesRequest extends InputOf<typeof ListGuardrailsPoliciesRequest> {}

/** The stored policies, each with its team. */
export const guardrailsListGuardrailsPolicies = endpoint({
  id: "listGuardrailsPolicies",
  at: "GET /api/v1/llm/guardrails/policies",
  request: ListGuardrailsPoliciesRequest,
  answers: answer(200, components.ListGuardrailsPoliciesResponse),
});
