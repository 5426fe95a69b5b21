/*
 * Declares the PUT call that edits a prompt's descriptive fields; templates are not among them, as
 * they belong to versions.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, json, map, nullable, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * Each field may be left out. For description, null is a value of its own, distinct from leaving
 * the field out; name does not accept null.
 */
export const UpdatePromptRequestBody = object({
  name: optional(string),
  description: optional(nullable(string)),
  metadata: optional(map(json)),
});
export interface UpdatePromptRequestBody extends InputOf<typeof UpdatePromptRequestBody> {}

export const UpdatePromptRequest = object({
  id: string,
  "X-On-Behalf-Of": optional(string),
  RequestBody: UpdatePromptRequestBody,
});
export interface UpdatePromptRequest extends InputOf<typeof UpdatePromptRequest> {}

/** Changes a prompt's name, description or metadata. */
export const llmPromptsUpdate = endpoint({
  id: "updatePrompt",
  at: "PUT /api/v1/llm/prompts/{id}",
  request: UpdatePromptRequest,
  answers: answer(200, components.UpdatePromptResponse),
});
