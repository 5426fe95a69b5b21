/*
 * Describes the GET call that fetches a vector store by id and reads a 200 answer as the store
 * object.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * vector_store_id is required and shares its name with the path placeholder.
 */
export const GetVectorStoreRequest = object({
  vector_store_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetVectorStoreRequest extends InputOf<typeof GetVectorStoreRequest> {}

/** One vector store. */
export const llmVectorStoresGet = endpoint({
  id: "getVectorStore",
  at: "GET /api/v1/llm/vector_stores/{vector_store_id}",
  request: GetVectorStoreRequest,
  answers: answer(200, components.VectorStore),
});
