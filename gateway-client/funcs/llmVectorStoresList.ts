/*
 * Describes the GET call that lists vector stores page by page, with cursors in both directions.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { SortOrder } from "../models/operations/sorting.ts";

/**
 * limit falls back to 20 and order to "desc", so an empty input is valid; after and before have no
 * default and stay absent.
 */
export const ListVectorStoresRequest = object({
  limit: withDefault(integer, 20),
  order: withDefault(SortOrder, "desc"),
  after: optional(string),
  before: optional(string),
  "X-On-Behalf-Of": optional(string),
});
export interface ListVectorStoresRequest extends InputOf<typeof ListVectorStoresRequest> {}

/** One page of the vector stores. */
export const llmVectorStoresList = endpoint({
  id: "listVectorStores",
  at: "GET /api/v1/llm/vector_stores",
  request: ListVectorStoresRequest,
  answers: answer(200, components.VectorStoreList),
});
