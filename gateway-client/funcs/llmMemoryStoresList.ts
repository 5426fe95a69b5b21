import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { SortOrder } from "../models/operations/sorting.ts";

export const ListMemoryStoresRequest = object({
  limit: withDefault(integer, 20),
  order: withDefault(SortOrder, "desc"),
  after: optional(string),
  "X-On-Behalf-Of": optional(string),
});
export interface ListMemoryStoresRequest extends InputOf<typeof ListMemoryStoresRequest> {}

/** One page of the memory stores. */
export const llmMemoryStoresList = endpoint({
  id: "listMemoryStores",
  at: "GET /api/v1/llm/memory_stores",
  request: ListMemoryStoresRequest,
  answers: answer(200, components.MemoryStoreList),
});
