import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const DeleteMemoryStoreRequest = object({
  memory_store_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteMemoryStoreRequest extends InputOf<typeof DeleteMemoryStoreRequest> {}

/** Deletes a memory store. */
export const llmMemoryStoresDelete = endpoint({
  id: "deleteMemoryStore",
  at: "DELETE /api/v1/llm/memory_stores/{memory_store_id}",
  request: DeleteMemoryStoreRequest,
  answers: answer(200, components.MemoryStoreDeleted),
});
