/*
 * Declares the POST call that adds a template as a further version of an existing prompt, answered
 * with status 201.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * A version takes nothing but its template; the prompt it belongs to is named outside the body.
 */
export const CreatePromptVersionRequestBody = object({
  template: string,
});
export interface CreatePromptVersionRequestBody extends InputOf<typeof CreatePromptVersionRequestBody> {}

/**
 * id fills the path placeholder, while RequestBody holds the template.
 */
export const CreatePromptVersionRequest = object({
  id: string,
  "X-On-Behalf-Of": optional(string),
  RequestBody: CreatePromptVersionRequestBody,
});
export interface CreatePromptVersionRequest extends InputOf<typeof CreatePromptVersionRequest> {}

/** Adds a version to a prompt. */
export const llmPromptsCreateVersion = endpoint({
  id: "createPromptVersion",
  at: "POST /api/v1/llm/prompts/{id}/versions",
  request: CreatePromptVersionRequest,
  answers: answer(201, components.CreateVersionResponse),
});
