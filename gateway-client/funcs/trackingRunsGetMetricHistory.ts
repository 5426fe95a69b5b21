/*
 * Describes the MLflow call that pages through the recorded values of one metric in one run. It is
 * a GET, so the paging fields sit at the top level of the request.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, list, object, optional, string, type ValueOf } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const TrackingRunsGetMetricHistoryRequest = object({
  run_id: string,
  metric_key: string,
  max_results: optional(integer),
  page_token: optional(string),
  "X-On-Behalf-Of": optional(string),
});
export interface TrackingRunsGetMetricHistoryRequest
  extends InputOf<typeof TrackingRunsGetMetricHistoryRequest> {}

/**
 * A page can come without metrics or without a token, so callers must handle undefined for both. A
 * token that is present goes into page_token of the next request.
 */
export const TrackingRunsGetMetricHistoryResponseBody = object({
  metrics: optional(list(components.Metric)),
  next_page_token: optional(string),
});
export interface TrackingRunsGetMetricHistoryResponseBody
  extends ValueOf<typeof TrackingRunsGetMetricHistoryResponseBody> {}

/** One page of the values of a run's metric. */
export const trackingRunsGetMetricHistory = endpoint({
  id: "trackingRunsGetMetricHistory",
  at: "GET /api/2.0/mlflow/metrics/get-history",
  request: TrackingRunsGetMetricHistoryRequest,
  answers: answer(200, TrackingRunsGetMetricHistoryResponseBody),
});
