/*
 * Describes a GET that asks for the feedback on responses as CSV and returns a stream with the
 * answer's headers.
 */
import { streamWithHeaders } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string, withDefault } from "../lib/schema.ts";
import { Rating } from "../models/operations/feedback.ts";
import { StreamWithHeaders } from "../models/operations/files.ts";
import { SortOrder } from "../models/operations/sorting.ts";

/**
 * Takes the same order and rating filter as the paged list, but no `after` or `limit`. The type
 * asked for in `accept` has to agree with the one the answer expects.
 */
export const ExportResponseFeedbackRequest = object({
  order: withDefault(SortOrder, "desc"),
  rating: optional(Rating),
  "X-On-Behalf-Of": optional(string),
});
export interface ExportResponseFeedbackRequest extends InputOf<typeof ExportResponseFeedbackRequest> {}

/** The feedback on responses as a table (CSV). */
export const llmFeedbackExportResponseFeedback = endpoint({
  id: "exportResponseFeedback",
  at: "GET /api/v1/llm/feedback/export/responses",
  request: ExportResponseFeedbackRequest,
  accept: "text/csv",
  answers: streamWithHeaders(StreamWithHeaders, "text/csv"),
});
