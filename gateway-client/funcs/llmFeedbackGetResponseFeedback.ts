/*
 * Describes a GET that looks up a response's feedback by an id in the path.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * Has the same fields as the request for a chat completion's feedback, and the answer type is
 * shared too, so the two calls differ in their path.
 */
export const GetResponseFeedbackRequest = object({
  id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetResponseFeedbackRequest extends InputOf<typeof GetResponseFeedbackRequest> {}

/** The feedback on one response. */
export const llmFeedbackGetResponseFeedback = endpoint({
  id: "getResponseFeedback",
  at: "GET /api/v1/llm/feedback/responses/{id}",
  request: GetResponseFeedbackRequest,
  answers: answer(200, components.GetFeedbackResponse),
});
