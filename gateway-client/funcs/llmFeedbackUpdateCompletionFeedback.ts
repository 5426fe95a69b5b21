/*
 * Describes a PUT that sends a change to the feedback on a chat completion, found by an id in the
 * path.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { FeedbackChange } from "../models/operations/feedback.ts";

/**
 * The id and the change are both required but kept apart: `id` fills the path, while
 * `FeedbackChange` sits under `RequestBody` and is shared with the update for responses.
 */
export const UpdateCompletionFeedbackRequest = object({
  id: string,
  "X-On-Behalf-Of": optional(string),
  RequestBody: FeedbackChange,
});
export interface UpdateCompletionFeedbackRequest extends InputOf<typeof UpdateCompletionFeedbackRequest> {}

/** Changes the feedback on a chat completion. */
export const llmFeedbackUpdateCompletionFeedback = endpoint({
  id: "updateCompletionFeedback",
  at: "PUT /api/v1/llm/feedback/completions/{id}",
  request: UpdateCompletionFeedbackRequest,
  answers: answer(200, components.UpdateFeedbackResponse),
});
