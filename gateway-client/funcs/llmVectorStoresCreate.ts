/*
 * Describes the POST call that makes a vector store and reads the new store from the answer, for
 * which 200 is the expected status, not 201.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The store's settings go under the nested key, not at the top level.
 */
export const CreateVectorStoreRequest = object({
  "X-On-Behalf-Of": optional(string),
  CreateVectorStoreRequest: components.CreateVectorStoreRequest,
});
export interface CreateVectorStoreRequest extends InputOf<typeof CreateVectorStoreRequest> {}

/** Creates a vector store, with files if wanted. */
export const llmVectorStoresCreate = endpoint({
  id: "createVectorStore",
  at: "POST /api/v1/llm/vector_stores",
  request: CreateVectorStoreRequest,
  answers: answer(200, components.VectorStore),
});
