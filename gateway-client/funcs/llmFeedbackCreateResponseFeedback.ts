/*
 * Describes a POST that sends feedback on a response and reads the created entry from a 201
 * answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * Shares its nested schema with the feedback on chat completions, so the path decides which kind
 * of item is rated.
 */
export const CreateResponseFeedbackRequest = object({
  "X-On-Behalf-Of": optional(string),
  CreateFeedbackRequest: components.CreateFeedbackRequest,
});
export interface CreateResponseFeedbackRequest extends InputOf<typeof CreateResponseFeedbackRequest> {}

/** Rates a response. */
export const llmFeedbackCreateResponseFeedback = endpoint({
  id: "createResponseFeedback",
  at: "POST /api/v1/llm/feedback/responses",
  request: CreateResponseFeedbackRequest,
  answers: answer(201, components.CreateFeedbackResponse),
});
