/*
 * Describes the POST call that starts a file batch on a store. The 200 answer is the batch, the
 * same type that the calls to fetch and cancel a batch return.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * vector_store_id goes into the path; the nested payload describes the batch.
 */
export const CreateVectorStoreFileBatchRequest = object({
  vector_store_id: string,
  "X-On-Behalf-Of": optional(string),
  CreateVectorStoreFileBatchRequest: components.CreateVectorStoreFileBatchRequest,
});
export interface CreateVectorStoreFileBatchRequest
  extends InputOf<typeof CreateVectorStoreFileBatchRequest> {}

/** Adds several files to a vector store in one batch. */
export const llmVectorStoresCreateFileBatch = endpoint({
  id: "createVectorStoreFileBatch",
  at: "POST /api/v1/llm/vector_stores/{vector_store_id}/file_batches",
  request: CreateVectorStoreFileBatchRequest,
  answers: answer(200, components.VectorStoreFileBatch),
});
