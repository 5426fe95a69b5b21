/*
 * Describes the GET that pages through feedback on responses, with the same answer type as the
 * list for chat completions.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { Rating } from "../models/operations/feedback.ts";
import { SortOrder } from "../models/operations/sorting.ts";

/**
 * Every field may be left out, which gives 20 entries in "desc" order. A cursor in `after` fits
 * the order it came from, so do not switch `order` between pages.
 */
export const ListResponseFeedbackRequest = object({
  after: optional(string),
  limit: withDefault(integer, 20),
  order: withDefault(SortOrder, "desc"),
  rating: optional(Rating),
  "X-On-Behalf-Of": optional(string),
});
export interface ListResponseFeedbackRequest extends InputOf<typeof ListResponseFeedbackRequest> {}

/** One page of the feedback on responses. */
export const llmFeedbackListResponseFeedback = endpoint({
  id: "listResponseFeedback",
  at: "GET /api/v1/llm/feedback/responses",
  request: ListResponseFeedbackRequest,
  answers: answer(200, components.ListFeedbackResponse),
});
