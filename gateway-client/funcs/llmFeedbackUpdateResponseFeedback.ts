/*
 * Describes a PUT that sends a change to the feedback on a response, found by an id in the path.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { FeedbackChange } from "../models/operations/feedback.ts";

/**
 * `FeedbackChange` also serves the update for chat completions, so a field added to it shows up in
 * both calls. `id` must match the placeholder in the path.
 */
export const UpdateResponseFeedbackRequest = object({
  id: string,
  "X-On-Behalf-Of": optional(string),
  RequestBody: FeedbackChange,
});
export interface UpdateResponseFeedbackRequest extends InputOf<typeof UpdateResponseFeedbackRequest> {}

/** Changes the feedback on a response. */
export const llmFeedbackUpdateResponseFeedback = endpoint({
  id: "updateResponseFeedback",
  at: "PUT /api/v1/llm/feedback/responses/{id}",
  request: UpdateResponseFeedbackRequest,
  answers: answer(200, components.UpdateFeedbackResponse),
});
