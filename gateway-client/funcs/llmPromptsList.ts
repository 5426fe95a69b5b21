/*
 * Declares the GET call that pages through prompts, answered by a ListPromptsResponse with status
 * 200.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { SortOrder } from "../models/operations/sorting.ts";

/**
 * An empty object is a valid request: limit becomes 20 and order becomes "desc". The after field
 * has no default.
 */
export const ListPromptsRequest = object({
  limit: withDefault(integer, 20),
  after: optional(string),
  order: withDefault(SortOrder, "desc"),
  "X-On-Behalf-Of": optional(string),
});
export interface ListPromptsRequest extends InputOf<typeof ListPromptsRequest> {}

/** One page of the caller's prompts. */
export const llmPromptsList = endpoint({
  id: "listPrompts",
  at: "GET /api/v1/llm/prompts",
  request: ListPromptsRequest,
  answers: answer(200, components.ListPromptsResponse),
});
