import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const UpdateMemoryStoreRequest = object({
  memory_store_id: string,
  "X-On-Behalf-Of": optional(string),
  UpdateMemoryStoreRequest: components.UpdateMemoryStoreRequest,
});
export interface UpdateMemoryStoreRequest extends InputOf<typeof UpdateMemoryStoreRequest> {}

/** Changes a memory store. */
export const llmMemoryStoresUpdate = endpoint({
  id: "updateMemoryStore",
  at: "POST /api/v1/llm/memory_stores/{memory_store_id}",
  request: UpdateMemoryStoreRequest,
  answers: answer(200, components.MemoryStore),
});
