/*
 * Describes a POST that sends feedback on a chat completion and reads the created entry from the
 * answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * Success is declared as 201 and not 200, as something new is created. The rating goes under
 * `CreateFeedbackRequest`, which is required.
 */
export const CreateCompletionFeedbackRequest = object({
  "X-On-Behalf-Of": optional(string),
  CreateFeedbackRequest: components.CreateFeedbackRequest,
});
export interface CreateCompletionFeedbackRequest extends InputOf<typeof CreateCompletionFeedbackRequest> {}

/** Rates a chat completion. */
export const llmFeedbackCreateCompletionFeedback = endpoint({
  id: "createCompletionFeedback",
  at: "POST /api/v1/llm/feedback/completions",
  request: CreateCompletionFeedbackRequest,
  answers: answer(201, components.CreateFeedbackResponse),
});
