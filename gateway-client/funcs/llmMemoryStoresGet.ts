import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const GetMemoryStoreRequest = object({
  memory_store_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetMemoryStoreRequest extends InputOf<typeof GetMemoryStoreRequest> {}

/** One memory store. */
export const llmMemoryStoresGet = endpoint({
  id: "getMemoryStore",
  at: "GET /api/v1/llm/memory_stores/{memory_store_id}",
  request: GetMemoryStoreRequest,
  answers: answer(200, components.MemoryStore),
});
