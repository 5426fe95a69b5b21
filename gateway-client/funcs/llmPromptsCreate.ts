/*
 * Declares the POST call that creates a prompt, answered by a CreatePromptResponse with status
 * 201.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The outer object wraps the component schema of the same name, which is reached through the
 * components namespace.
 */
export const CreatePromptRequest = object({
  "X-On-Behalf-Of": optional(string),
  CreatePromptRequest: components.CreatePromptRequest,
});
export interface CreatePromptRequest extends InputOf<typeof CreatePromptRequest> {}

/** Creates a prompt from a template. */
export const llmPromptsCreate = endpoint({
  id: "createPrompt",
  at: "POST /api/v1/llm/prompts",
  request: CreatePromptRequest,
  answers: answer(201, components.CreatePromptResponse),
});
