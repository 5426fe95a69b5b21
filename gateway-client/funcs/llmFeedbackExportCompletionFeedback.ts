/*
 * Describes a GET that asks for CSV and hands the table back as a stream together with the
 * answer's headers.
 */
import { streamWithHeaders } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string, withDefault } from "../lib/schema.ts";
import { Rating } from "../models/operations/feedback.ts";
import { StreamWithHeaders } from "../models/operations/files.ts";
import { SortOrder } from "../models/operations/sorting.ts";

/**
 * There is no cursor or page size, as the export is not paged. The order is "desc" unless given,
 * and `rating` narrows the rows. The content type stands twice in the endpoint, so change both
 * places together.
 */
export const ExportCompletionFeedbackRequest = object({
  order: withDefault(SortOrder, "desc"),
  rating: optional(Rating),
  "X-On-Behalf-Of": optional(string),
});
export interface ExportCompletionFeedbackRequest extends InputOf<typeof ExportCompletionFeedbackRequest> {}

/** The feedback on chat completions as a table (CSV). */
export const llmFeedbackExportCompletionFeedback = endpoint({
  id: "exportCompletionFeedback",
  at: "GET /api/v1/llm/feedback/export/completions",
  request: ExportCompletionFeedbackRequest,
  accept: "text/csv",
  answers: streamWithHeaders(StreamWithHeaders, "text/csv"),
});
