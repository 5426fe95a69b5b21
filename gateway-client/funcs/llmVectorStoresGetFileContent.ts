/*
 * Describes the GET call that reads a stored file's text. Although the path ends in content, the
 * answer is a parsed object and not a byte stream.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * Both ids must keep the names used in the path.
 */
export const GetVectorStoreFileContentRequest = object({
  vector_store_id: string,
  file_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetVectorStoreFileContentRequest extends InputOf<typeof GetVectorStoreFileContentRequest> {}

/** The text of a file, in pieces. */
export const llmVectorStoresGetFileContent = endpoint({
  id: "getVectorStoreFileContent",
  at: "GET /api/v1/llm/vector_stores/{vector_store_id}/files/{file_id}/content",
  request: GetVectorStoreFileContentRequest,
  answers: answer(200, components.VectorStoreFileContent),
});
