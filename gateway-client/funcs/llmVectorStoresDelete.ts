/*
 * Describes the DELETE call for a whole vector store; a 200 answer carries a deletion status, so
 * the result is an object and not empty.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * vector_store_id must match the placeholder in the path.
 */
export const DeleteVectorStoreRequest = object({
  vector_store_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteVectorStoreRequest extends InputOf<typeof DeleteVectorStoreRequest> {}

/** Deletes a vector store. */
export const llmVectorStoresDelete = endpoint({
  id: "deleteVectorStore",
  at: "DELETE /api/v1/llm/vector_stores/{vector_store_id}",
  request: DeleteVectorStoreRequest,
  answers: answer(200, components.VectorStoreDeletionStatus),
});
