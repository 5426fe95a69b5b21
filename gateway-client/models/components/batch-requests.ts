import {
  boolean,
  type InputOf,
  list,
  literal,
  map,
  nullable,
  object,
  optional,
  string,
  type ValueOf,
} from "../../lib/schema.ts";
import { BatchEndpoint, BatchObject } from "./batches.ts";

/** Runs the requests of an uploaded file, all to one endpoint, within a day. */
export const CreateBatchRequest = object({
  input_file_id: string,
  endpoint: BatchEndpoint,
  completion_window: literal("24h"),
  metadata: optional(nullable(map(string))),
});
export interface CreateBatchRequest extends InputOf<typeof CreateBatchRequest> {}

/** One page of batches. */
export const ListBatchesResponse = object({
  object: literal("list"),
  data: list(BatchObject),
  first_id: optional(string),
  last_id: optional(string),
  has_more: boolean,
});
export interface ListBatchesResponse extends ValueOf<typeof ListBatchesResponse> {}
