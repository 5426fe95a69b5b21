/*
 * Declares the GET call that reads a prompt by id, with a version chosen by the caller or left to
 * the active one.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * variables is one string, so several values must be put into a single string beforehand.
 */
export const GetPromptRequest = object({
  id: string,
  version: optional(integer),
  variables: optional(string),
  "X-On-Behalf-Of": optional(string),
});
export interface GetPromptRequest extends InputOf<typeof GetPromptRequest> {}

/** One prompt with the template of its active version, or of another. */
export const llmPromptsGet = endpoint({
  id: "getPrompt",
  at: "GET /api/v1/llm/prompts/{id}",
  request: GetPromptRequest,
  answers: answer(200, components.GetPromptResponse),
});
