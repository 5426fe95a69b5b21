/*
 * Describes the POST call that cancels a file batch; a 200 answer holds the batch itself, so the
 * caller can read its state from the result.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * Both ids are required, since a batch is addressed through its store in the path.
 */
export const CancelVectorStoreFileBatchRequest = object({
  vector_store_id: string,
  batch_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface CancelVectorStoreFileBatchRequest
  extends InputOf<typeof CancelVectorStoreFileBatchRequest> {}

/** Stops adding the files of a batch. */
export const llmVectorStoresCancelFileBatch = endpoint({
  id: "cancelVectorStoreFileBatch",
  at: "POST /api/v1/llm/vector_stores/{vector_store_id}/file_batches/{batch_id}/cancel",
  request: CancelVectorStoreFileBatchRequest,
  answers: answer(200, components.VectorStoreFileBatch),
});
