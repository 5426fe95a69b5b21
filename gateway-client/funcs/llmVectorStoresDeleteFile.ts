/*
 * Describes the DELETE call that detaches one file from a store and reads a deletion status from a
 * 200 answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * Both ids are required, because the path addresses the file within its store; their names must
 * match the placeholders.
 */
export const DeleteVectorStoreFileRequest = object({
  vector_store_id: string,
  file_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteVectorStoreFileRequest extends InputOf<typeof DeleteVectorStoreFileRequest> {}

/** Takes a file out of a vector store. */
export const llmVectorStoresDeleteFile = endpoint({
  id: "deleteVectorStoreFile",
  at: "DELETE /api/v1/llm/vector_stores/{vector_store_id}/files/{file_id}",
  request: DeleteVectorStoreFileRequest,
  answers: answer(200, components.VectorStoreFileDeletionStatus),
});
