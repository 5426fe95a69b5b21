import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const GetMemoryEntryRequest = object({
  memory_store_id: string,
  entry_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetMemoryEntryRequest extends InputOf<typeof GetMemoryEntryRequest> {}

/** One entry of a memory store. */
export const llmMemoryStoresGetEntry = endpoint({
  id: "getMemoryEntry",
  at: "GET /api/v1/llm/memory_stores/{memory_store_id}/entries/{entry_id}",
  request: GetMemoryEntryRequest,
  answers: answer(200, components.MemoryEntry),
});
