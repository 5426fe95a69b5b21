/*
 * Describes the GET that pages through feedback on chat completions, with a choice of order and a
 * filter by rating.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { Rating } from "../models/operations/feedback.ts";
import { SortOrder } from "../models/operations/sorting.ts";

/**
 * An empty request is valid: it asks for 20 entries in "desc" order with any rating. Keep `order`
 * and `rating` the same while following `after`, since a cursor marks a place within one ordering.
 */
export const ListCompletionFeedbackRequest = object({
  after: optional(string),
  limit: withDefault(integer, 20),
  order: withDefault(SortOrder, "desc"),
  rating: optional(Rating),
  "X-On-Behalf-Of": optional(string),
});
export interface ListCompletionFeedbackRequest extends InputOf<typeof ListCompletionFeedbackRequest> {}

/** One page of the feedback on chat completions. */
export const llmFeedbackListCompletionFeedback = endpoint({
  id: "listCompletionFeedback",
  at: "GET /api/v1/llm/feedback/completions",
  request: ListCompletionFeedbackRequest,
  answers: answer(200, components.ListFeedbackResponse),
});
