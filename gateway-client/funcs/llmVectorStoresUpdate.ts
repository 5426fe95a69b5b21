/*
 * Describes the POST call that modifies a store at the store's own path and reads the store object
 * from a 200 answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The changes go in the nested payload; vector_store_id beside it picks the store to change.
 */
export const ModifyVectorStoreRequest = object({
  vector_store_id: string,
  "X-On-Behalf-Of": optional(string),
  ModifyVectorStoreRequest: components.ModifyVectorStoreRequest,
});
export interface ModifyVectorStoreRequest extends InputOf<typeof ModifyVectorStoreRequest> {}

/** Changes a vector store's name, expiry or metadata. */
export const llmVectorStoresUpdate = endpoint({
  id: "modifyVectorStore",
  at: "POST /api/v1/llm/vector_stores/{vector_store_id}",
  request: ModifyVectorStoreRequest,
  answers: answer(200, components.VectorStore),
});
