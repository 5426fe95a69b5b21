/*
 * Describes the MLflow call that records one value of one metric at a point in time, and reads the
 * 200 with EmptyAnswer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, number, object, optional, string } from "../lib/schema.ts";
import { EmptyAnswer } from "../models/operations/tracking.ts";

/**
 * The value may have a fraction, but timestamp and step are integers. The timestamp is required,
 * so the caller supplies it; the step can be left out.
 */
export const TrackingRunsLogMetricRequestBody = object({
  run_id: string,
  key: string,
  value: number,
  timestamp: integer,
  step: optional(integer),
});
export interface TrackingRunsLogMetricRequestBody extends InputOf<typeof TrackingRunsLogMetricRequestBody> {}

export const TrackingRunsLogMetricRequest = object({
  "X-On-Behalf-Of": optional(string),
  RequestBody: TrackingRunsLogMetricRequestBody,
});
export interface TrackingRunsLogMetricRequest extends InputOf<typeof TrackingRunsLogMetricRequest> {}

/** Records a metric's value. */
export const trackingRunsLogMetric = endpoint({
  id: "trackingRunsLogMetric",
  at: "POST /api/2.0/mlflow/runs/log-metric",
  request: TrackingRunsLogMetricRequest,
  answers: answer(200, EmptyAnswer),
});
