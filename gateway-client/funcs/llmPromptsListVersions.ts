/*
 * Declares the GET call that lists one prompt's versions, answered by a ListVersionsResponse with
 * status 200.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { SortOrder } from "../models/operations/sorting.ts";

/**
 * Just id is required; limit falls back to 20 and order to "desc". There is no after field here,
 * unlike the list of prompts.
 */
export const ListPromptVersionsRequest = object({
  id: string,
  limit: withDefault(integer, 20),
  order: withDefault(SortOrder, "desc"),
  "X-On-Behalf-Of": optional(string),
});
export interface ListPromptVersionsRequest extends InputOf<typeof ListPromptVersionsRequest> {}

/** The versions of a prompt. */
export const llmPromptsListVersions = endpoint({
  id: "listPromptVersions",
  at: "GET /api/v1/llm/prompts/{id}/versions",
  request: ListPromptVersionsRequest,
  answers: answer(200, components.ListVersionsResponse),
});
