/*
 * Describes the GET call that lists the files of one store page by page, optionally narrowed by a
 * filter; the answer type is shared with the listing of a batch's files.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { Filter } from "../models/operations/filters.ts";
import { SortOrder } from "../models/operations/sorting.ts";

/**
 * Just vector_store_id is required. Without limit and order the call uses 20 and "desc"; the
 * cursors and the filter stay absent.
 */
export const ListVectorStoreFilesRequest = object({
  vector_store_id: string,
  limit: withDefault(integer, 20),
  order: withDefault(SortOrder, "desc"),
  after: optional(string),
  before: optional(string),
  filter: optional(Filter),
  "X-On-Behalf-Of": optional(string),
});
export interface ListVectorStoreFilesRequest extends InputOf<typeof ListVectorStoreFilesRequest> {}

/** One page of a vector store's files. */
export const llmVectorStoresListFiles = endpoint({
  id: "listVectorStoreFiles",
  at: "GET /api/v1/llm/vector_stores/{vector_store_id}/files",
  request: ListVectorStoreFilesRequest,
  answers: answer(200, components.VectorStoreFileList),
});
