/*
 * Describes a POST that asks for feedback on a batch of chat completions and reads it all from one
 * 200 answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The call fetches and changes nothing, yet it is a POST, since the batch travels as a nested
 * object of its own.
 */
export const BatchGetCompletionFeedbackRequest = object({
  "X-On-Behalf-Of": optional(string),
  BatchGetFeedbackRequest: components.BatchGetFeedbackRequest,
});
export interface BatchGetCompletionFeedbackRequest
  extends InputOf<typeof BatchGetCompletionFeedbackRequest> {}

/** The feedback on several chat completions at once. */
export const llmFeedbackBatchGetCompletionFeedback = endpoint({
  id: "batchGetCompletionFeedback",
  at: "POST /api/v1/llm/feedback/completions/batch",
  request: BatchGetCompletionFeedbackRequest,
  answers: answer(200, components.BatchGetFeedbackResponse),
});
