/*
 * Describes a POST that asks for feedback on a batch of responses and reads it from one 200
 * answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The nested batch has the same schema as the one for chat completions, so a change to that shared
 * schema reaches both calls.
 */
export const BatchGetResponseFeedbackRequest = object({
  "X-On-Behalf-Of": optional(string),
  BatchGetFeedbackRequest: components.BatchGetFeedbackRequest,
});
export interface BatchGetResponseFeedbackRequest extends InputOf<typeof BatchGetResponseFeedbackRequest> {}

/** The feedback on several responses at once. */
export const llmFeedbackBatchGetResponseFeedback = endpoint({
  id: "batchGetResponseFeedback",
  at: "POST /api/v1/llm/feedback/responses/batch",
  request: BatchGetResponseFeedbackRequest,
  answers: answer(200, components.BatchGetFeedbackResponse),
});
