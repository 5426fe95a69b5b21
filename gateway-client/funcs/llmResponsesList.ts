/*
 * Declares the GET call that pages through stored responses, answered by a ResponseListObject with
 * status 200.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { SortOrder } from "../models/operations/sorting.ts";

/**
 * Two cursors are accepted, after and before, and both are optional. An empty object stands for
 * limit 20 and order "desc".
 */
export const ListResponsesRequest = object({
  after: optional(string),
  before: optional(string),
  limit: withDefault(integer, 20),
  order: withDefault(SortOrder, "desc"),
  "X-On-Behalf-Of": optional(string),
});
export interface ListResponsesRequest extends InputOf<typeof ListResponsesRequest> {}

/** One page of the caller's stored responses. */
export const llmResponsesList = endpoint({
  id: "listResponses",
  at: "GET /api/v1/llm/responses",
  request: ListResponsesRequest,
  answers: answer(200, components.ResponseListObject),
});
