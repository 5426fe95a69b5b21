/*
 * Describes the GET call that fetches the record of a file within a store; the file's text comes
 * from a separate call on the content path.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * Both ids fill placeholders in the path, so neither can be left out.
 */
export const GetVectorStoreFileRequest = object({
  vector_store_id: string,
  file_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetVectorStoreFileRequest extends InputOf<typeof GetVectorStoreFileRequest> {}

/** One file of a vector store. */
export const llmVectorStoresGetFile = endpoint({
  id: "getVectorStoreFile",
  at: "GET /api/v1/llm/vector_stores/{vector_store_id}/files/{file_id}",
  request: GetVectorStoreFileRequest,
  answers: answer(200, components.VectorStoreFile),
});
