/*
 * Declares the GET call that pages through a response's input items, answered by an
 * InputItemListObject with status 200.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, list, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { Include } from "../models/operations/filters.ts";
import { SortOrder } from "../models/operations/sorting.ts";

/**
 * limit falls back to 20, but order is merely optional: unlike in the list of responses, no "desc"
 * is filled in when it is left out.
 */
export const ListInputItemsRequest = object({
  response_id: string,
  after: optional(string),
  include: optional(list(Include)),
  limit: withDefault(integer, 20),
  order: optional(SortOrder),
  "X-On-Behalf-Of": optional(string),
});
export interface ListInputItemsRequest extends InputOf<typeof ListInputItemsRequest> {}

/** One page of the input that a response was created with. */
export const llmResponsesListInputItems = endpoint({
  id: "listInputItems",
  at: "GET /api/v1/llm/responses/{response_id}/input_items",
  request: ListInputItemsRequest,
  answers: answer(200, components.InputItemListObject),
});
