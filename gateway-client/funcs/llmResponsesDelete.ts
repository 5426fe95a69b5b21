/*
 * Declares the DELETE call that removes a response, answered by a DeleteResponseObject with status
 * 200.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The key keeps the snake_case spelling of the {response_id} placeholder in the path.
 */
export const DeleteResponseRequest = object({
  response_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteResponseRequest extends InputOf<typeof DeleteResponseRequest> {}

/** Deletes a response. */
export const llmResponsesDelete = endpoint({
  id: "deleteResponse",
  at: "DELETE /api/v1/llm/responses/{response_id}",
  request: DeleteResponseRequest,
  answers: answer(200, components.DeleteResponseObject),
});
