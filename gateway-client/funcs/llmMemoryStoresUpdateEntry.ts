import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const UpdateMemoryEntryRequest = object({
  memory_store_id: string,
  entry_id: string,
  "X-On-Behalf-Of": optional(string),
  UpdateMemoryEntryRequest: components.UpdateMemoryEntryRequest,
});
export interface UpdateMemoryEntryRequest extends InputOf<typeof UpdateMemoryEntryRequest> {}

/** Replaces an entry's content. */
export const llmMemoryStoresUpdateEntry = endpoint({
  id: "updateMemoryEntry",
  at: "POST /api/v1/llm/memory_stores/{memory_store_id}/entries/{entry_id}",
  request: UpdateMemoryEntryRequest,
  answers: answer(200, components.MemoryEntry),
});
