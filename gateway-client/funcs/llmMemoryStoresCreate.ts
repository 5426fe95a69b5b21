import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const CreateMemoryStoreRequest = object({
  "X-On-Behalf-Of": optional(string),
  CreateMemoryStoreRequest: components.CreateMemoryStoreRequest,
});
export interface CreateMemoryStoreRequest extends InputOf<typeof CreateMemoryStoreRequest> {}

/** Creates a memory store. */
export const llmMemoryStoresCreate = endpoint({
  id: "createMemoryStore",
  at: "POST /api/v1/llm/memory_stores",
  request: CreateMemoryStoreRequest,
  answers: answer(201, components.MemoryStore),
});
