/*
 * Declares the DELETE call that removes a prompt, which answers 200 with a DeletePromptResponse
 * and not an empty reply.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * id must be given, as the path is built from it.
 */
export const DeletePromptRequest = object({
  id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface DeletePromptRequest extends InputOf<typeof DeletePromptRequest> {}

/** Deletes a prompt with its versions. */
export const llmPromptsDelete = endpoint({
  id: "deletePrompt",
  at: "DELETE /api/v1/llm/prompts/{id}",
  request: DeletePromptRequest,
  answers: answer(200, components.DeletePromptResponse),
});
