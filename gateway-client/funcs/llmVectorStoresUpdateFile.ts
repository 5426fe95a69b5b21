/*
 * Describes the POST call that sets the attributes of one file in a store and reads the store file
 * from a 200 answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The two ids pick the file through the path; the new attributes go in the nested payload, whose
 * key has the same name as this schema.
 */
export const UpdateVectorStoreFileAttributesRequest = object({
  vector_store_id: string,
  file_id: string,
  "X-On-Behalf-Of": optional(string),
  UpdateVectorStoreFileAttributesRequest: components.UpdateVectorStoreFileAttributesRequest,
});
export interface UpdateVectorStoreFileAttributesRequest
  extends InputOf<typeof UpdateVectorStoreFileAttributesRequest> {}

/** Replaces the attributes of a vector store's file. */
export const llmVectorStoresUpdateFile = endpoint({
  id: "updateVectorStoreFileAttributes",
  at: "POST /api/v1/llm/vector_stores/{vector_store_id}/files/{file_id}",
  request: UpdateVectorStoreFileAttributesRequest,
  answers: answer(200, components.VectorStoreFile),
});
