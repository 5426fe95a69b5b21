/*
 * Describes the GET call that lists the files of one batch page by page. It takes the same paging
 * and filter fields as the listing for a whole store, and adds the batch id.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { Filter } from "../models/operations/filters.ts";
import { SortOrder } from "../models/operations/sorting.ts";

/**
 * Both ids are required for the path; limit falls back to 20 and order to "desc".
 */
export const ListVectorStoreFilesInBatchRequest = object({
  vector_store_id: string,
  batch_id: string,
  limit: withDefault(integer, 20),
  order: withDefault(SortOrder, "desc"),
  after: optional(string),
  before: optional(string),
  filter: optional(Filter),
  "X-On-Behalf-Of": optional(string),
});
export interface ListVectorStoreFilesInBatchRequest
  extends InputOf<typeof ListVectorStoreFilesInBatchRequest> {}

/** One page of a batch's files. */
export const llmVectorStoresListFilesInBatch = endpoint({
  id: "listVectorStoreFilesInBatch",
  at: "GET /api/v1/llm/vector_stores/{vector_store_id}/file_batches/{batch_id}/files",
  request: ListVectorStoreFilesInBatchRequest,
  answers: answer(200, components.VectorStoreFileList),
});
