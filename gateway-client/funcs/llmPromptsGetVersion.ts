/*
 * Declares the GET call that reads one numbered version, answered by the CreateVersionResponse
 * that adding a version also gives.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * Both id and version are part of the path, so neither can be left out.
 */
export const GetPromptVersionRequest = object({
  id: string,
  version: integer,
  "X-On-Behalf-Of": optional(string),
});
export interface GetPromptVersionRequest extends InputOf<typeof GetPromptVersionRequest> {}

/** One version of a prompt. */
export const llmPromptsGetVersion = endpoint({
  id: "getPromptVersion",
  at: "GET /api/v1/llm/prompts/{id}/versions/{version}",
  request: GetPromptVersionRequest,
  answers: answer(200, components.CreateVersionResponse),
});
