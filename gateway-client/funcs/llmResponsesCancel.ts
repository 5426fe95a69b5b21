/*
 * Declares the POST call that stops a background response and answers with a ResponseObject, the
 * same record that reading a response gives.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * response_id is required since it is part of the path; no body is declared.
 */
export const CancelResponseRequest = object({
  response_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface CancelResponseRequest extends InputOf<typeof CancelResponseRequest> {}

/** Cancels a response that is still running in the background. */
export const llmResponsesCancel = endpoint({
  id: "cancelResponse",
  at: "POST /api/v1/llm/responses/{response_id}/cancel",
  request: CancelResponseRequest,
  answers: answer(200, components.ResponseObject),
});
