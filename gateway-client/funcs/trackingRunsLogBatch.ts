/*
 * Describes the MLflow call that records several metrics, parameters and tags for one run in a
 * single request, and reads the 200 with EmptyAnswer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, list, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { EmptyAnswer } from "../models/operations/tracking.ts";

/**
 * The three lists are independent and optional, so a caller can send tags alone. One run_id covers
 * the whole batch; entries for two runs need two calls.
 */
export const TrackingRunsLogBatchRequestBody = object({
  run_id: string,
  metrics: optional(list(components.Metric)),
  params: optional(list(components.Param)),
  tags: optional(list(components.Tag)),
});
export interface TrackingRunsLogBatchRequestBody extends InputOf<typeof TrackingRunsLogBatchRequestBody> {}

export const TrackingRunsLogBatchRequest = object({
  "X-On-Behalf-Of": optional(string),
  RequestBody: TrackingRunsLogBatchRequestBody,
});
export interface TrackingRunsLogBatchRequest extends InputOf<typeof TrackingRunsLogBatchRequest> {}

/** Records metrics, parameters and tags in one call. */
export const trackingRunsLogBatch = endpoint({
  id: "trackingRunsLogBatch",
  at: "POST /api/2.0/mlflow/runs/log-batch",
  request: TrackingRunsLogBatchRequest,
  answers: answer(200, EmptyAnswer),
});
