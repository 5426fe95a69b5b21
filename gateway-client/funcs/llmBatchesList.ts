/*
 * Describes the paged listing of batches, where the request carries the position and size of the
 * page.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * A call without limit asks for 20 batches; after has no default, so a first page can omit it.
 */
export const ListBatchesRequest = object({
  after: optional(string),
  limit: withDefault(integer, 20),
  "X-On-Behalf-Of": optional(string),
});
export interface ListBatchesRequest extends InputOf<typeof ListBatchesRequest> {}

/** One page of the caller's batches. */
export const llmBatchesList = endpoint({
  id: "listBatches",
  at: "GET /api/v1/llm/batches",
  request: ListBatchesRequest,
  answers: answer(200, components.ListBatchesResponse),
});
