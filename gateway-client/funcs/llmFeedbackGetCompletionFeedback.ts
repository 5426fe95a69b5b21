/*
 * Describes a GET that looks feedback up by an id in the path and reads it from a 200 answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * `id` is required and must keep the name of the `{id}` placeholder, which the update call for
 * chat completions uses too.
 */
export const GetCompletionFeedbackRequest = object({
  id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetCompletionFeedbackRequest extends InputOf<typeof GetCompletionFeedbackRequest> {}

/** The feedback on one chat completion. */
export const llmFeedbackGetCompletionFeedback = endpoint({
  id: "getCompletionFeedback",
  at: "GET /api/v1/llm/feedback/completions/{id}",
  request: GetCompletionFeedbackRequest,
  answers: answer(200, components.GetFeedbackResponse),
});
