/*
 * Describes the MLflow call that searches runs across a set of experiments, page by page. The
 * criteria travel in a POST body, and the answer pairs a list of runs with a token for the next
 * page.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, list, object, optional, string, type ValueOf } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { ViewType } from "../models/operations/tracking.ts";

/**
 * Only experiment_ids is required. This body says run_view_type where the experiment search says
 * view_type, though both use ViewType, so the two bodies aren't interchangeable.
 */
export const TrackingRunsSearchRequestBody = object({
  experiment_ids: list(string),
  filter: optional(string),
  max_results: optional(integer),
  order_by: optional(list(string)),
  page_token: optional(string),
  run_view_type: optional(ViewType),
});
export interface TrackingRunsSearchRequestBody extends InputOf<typeof TrackingRunsSearchRequestBody> {}

export const TrackingRunsSearchRequest = object({
  "X-On-Behalf-Of": optional(string),
  RequestBody: TrackingRunsSearchRequestBody,
});
export interface TrackingRunsSearchRequest extends InputOf<typeof TrackingRunsSearchRequest> {}

/**
 * Both fields are optional: read absent runs as an empty page, and send a given token back as
 * page_token.
 */
export const TrackingRunsSearchResponseBody = object({
  runs: optional(list(components.Run)),
  next_page_token: optional(string),
});
export interface TrackingRunsSearchResponseBody extends ValueOf<typeof TrackingRunsSearchResponseBody> {}

/** One page of the runs of experiments, by filter and order. */
export const trackingRunsSearch = endpoint({
  id: "trackingRunsSearch",
  at: "POST /api/2.0/mlflow/runs/search",
  request: TrackingRunsSearchRequest,
  answers: answer(200, TrackingRunsSearchResponseBody),
});
