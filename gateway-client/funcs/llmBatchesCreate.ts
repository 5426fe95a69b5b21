/*
 * Describes the call that creates a batch and reads the new batch record from a 200 answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * A caller passes the batch's settings nested under CreateBatchRequest, not spread beside
 * X-On-Behalf-Of.
 */
export const CreateBatchRequest = object({
  "X-On-Behalf-Of": optional(string),
  CreateBatchRequest: components.CreateBatchRequest,
});
export interface CreateBatchRequest extends InputOf<typeof CreateBatchRequest> {}

/** Starts a batch of requests from an uploaded file. */
export const llmBatchesCreate = endpoint({
  id: "createBatch",
  at: "POST /api/v1/llm/batches",
  request: CreateBatchRequest,
  answers: answer(200, components.BatchObject),
});
