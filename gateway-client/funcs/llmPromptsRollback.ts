/*
 * Declares the POST call that switches a prompt back to a given version, with the same
 * UpdatePromptResponse as an ordinary update.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The version to activate is required and goes in the body, not in the path.
 */
export const RollbackPromptRequestBody = object({
  version: integer,
});
export interface RollbackPromptRequestBody extends InputOf<typeof RollbackPromptRequestBody> {}

/**
 * id fills the path placeholder beside that body.
 */
export const RollbackPromptRequest = object({
  id: string,
  "X-On-Behalf-Of": optional(string),
  RequestBody: RollbackPromptRequestBody,
});
export interface RollbackPromptRequest extends InputOf<typeof RollbackPromptRequest> {}

/** Makes an earlier version of a prompt the active one. */
export const llmPromptsRollback = endpoint({
  id: "rollbackPrompt",
  at: "POST /api/v1/llm/prompts/{id}/rollback",
  request: RollbackPromptRequest,
  answers: answer(200, components.UpdatePromptResponse),
});
