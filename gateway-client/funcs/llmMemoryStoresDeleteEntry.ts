import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const DeleteMemoryEntryRequest = object({
  memory_store_id: string,
  entry_id: string,
  if_match: optional(string),
  "X-On-Behalf-Of": optional(string),
  DeleteMemoryEntryRequest: optional(components.DeleteMemoryEntryRequest),
});
export interface DeleteMemoryEntryRequest extends InputOf<typeof DeleteMemoryEntryRequest> {}

/** Deletes an entry. */
export const llmMemoryStoresDeleteEntry = endpoint({
  id: "deleteMemoryEntry",
  at: "DELETE /api/v1/llm/memory_stores/{memory_store_id}/entries/{entry_id}",
  request: DeleteMemoryEntryRequest,
  answers: answer(200, components.MemoryEntryDeleted),
});
