/*
 * Describes the call that posts a guardrail test to the service and reads its 200 answer with the
 * response schema.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The test's content goes under TestGuardrailsRequest, while X-On-Behalf-Of may be left out.
 */
export const TestGuardrailsRequest = object({
  "X-On-Behalf-Of": optional(string),
  TestGuardrailsRequest: components.TestGuardrailsRequest,
});
export interface TestGuardrailsRequest extends InputOf<typeof TestGuardrailsRequest> {}

/** Tries a text against the guardrails that apply to the caller. */
export const guardrailsTestGuardrails = endpoint({
  id: "testGuardrails",
  at: "POST /api/v1/llm/guardrails/test",
  request: TestGuardrailsRequest,
  answers: answer(200, components.TestGuardrailsResponse),
});
