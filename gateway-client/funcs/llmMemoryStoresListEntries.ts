import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { SortOrder } from "../models/operations/sorting.ts";

export const ListMemoryEntriesRequest = object({
  memory_store_id: string,
  limit: withDefault(integer, 20),
  order: withDefault(SortOrder, "desc"),
  after: optional(string),
  "X-On-Behalf-Of": optional(string),
});
export interface ListMemoryEntriesRequest extends InputOf<typeof ListMemoryEntriesRequest> {}

/** One page of a memory store's entries. */
export const llmMemoryStoresListEntries = endpoint({
  id: "listMemoryEntries",
  at: "GET /api/v1/llm/memory_stores/{memory_store_id}/entries",
  request: ListMemoryEntriesRequest,
  answers: answer(200, components.MemoryEntryList),
});
