import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const CreateMemoryEntryRequest = object({
  memory_store_id: string,
  "X-On-Behalf-Of": optional(string),
  CreateMemoryEntryRequest: components.CreateMemoryEntryRequest,
});
export interface CreateMemoryEntryRequest extends InputOf<typeof CreateMemoryEntryRequest> {}

/** Files a new entry in a memory store. */
export const llmMemoryStoresCreateEntry = endpoint({
  id: "createMemoryEntry",
  at: "POST /api/v1/llm/memory_stores/{memory_store_id}/entries",
  request: CreateMemoryEntryRequest,
  answers: answer(201, components.MemoryEntry),
});
