/*
 * Describes the POST call that attaches one file to a store and reads the resulting store file
 * from a 200 answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The store is named by vector_store_id for the path, while the details of the file go in the
 * nested payload.
 */
export const CreateVectorStoreFileRequest = object({
  vector_store_id: string,
  "X-On-Behalf-Of": optional(string),
  CreateVectorStoreFileRequest: components.CreateVectorStoreFileRequest,
});
export interface CreateVectorStoreFileRequest extends InputOf<typeof CreateVectorStoreFileRequest> {}

/** Adds a file to a vector store. */
export const llmVectorStoresCreateFile = endpoint({
  id: "createVectorStoreFile",
  at: "POST /api/v1/llm/vector_stores/{vector_store_id}/files",
  request: CreateVectorStoreFileRequest,
  answers: answer(200, components.VectorStoreFile),
});
