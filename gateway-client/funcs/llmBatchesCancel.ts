/*
 * Describes the cancel call for one batch, which answers with the batch record itself.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The key batch_id has the same spelling as the placeholder in the route, so rename both together.
 */
export const CancelBatchRequest = object({
  batch_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface CancelBatchRequest extends InputOf<typeof CancelBatchRequest> {}

/** Stops a batch that is still running. */
export const llmBatchesCancel = endpoint({
  id: "cancelBatch",
  at: "POST /api/v1/llm/batches/{batch_id}/cancel",
  request: CancelBatchRequest,
  answers: answer(200, components.BatchObject),
});
