/*
 * Describes the GET call that fetches a file batch, for following its progress after it was
 * created; a 200 answer is read as the batch.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * Needs the id of the store as well as that of the batch, as the path contains both.
 */
export const GetVectorStoreFileBatchRequest = object({
  vector_store_id: string,
  batch_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetVectorStoreFileBatchRequest extends InputOf<typeof GetVectorStoreFileBatchRequest> {}

/** How far a batch of files is. */
export const llmVectorStoresGetFileBatch = endpoint({
  id: "getVectorStoreFileBatch",
  at: "GET /api/v1/llm/vector_stores/{vector_store_id}/file_batches/{batch_id}",
  request: GetVectorStoreFileBatchRequest,
  answers: answer(200, components.VectorStoreFileBatch),
});
