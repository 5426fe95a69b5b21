/*
 * Describes the read of a single batch by its id, answered with the batch record.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * Without batch_id the path cannot be filled in, so it is not optional.
 */
export const GetBatchRequest = object({
  batch_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetBatchRequest extends InputOf<typeof GetBatchRequest> {}

/** One batch. */
export const llmBatchesGet = endpoint({
  id: "getBatch",
  at: "GET /api/v1/llm/batches/{batch_id}",
  request: GetBatchRequest,
  answers: answer(200, components.BatchObject),
});
