/*
 * Describes the MLflow call that lists experiments page by page. The filter, order and page size
 * travel in a POST body, and the answer pairs a list with a token that leads to the next page.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, list, object, optional, string, type ValueOf } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { ViewType } from "../models/operations/tracking.ts";

/**
 * Each field is optional, so an empty object is a valid body, but RequestBody itself must be
 * given. To go on, send the last answer's next_page_token as page_token and keep the filter and
 * order unchanged.
 */
export const TrackingExperimentsSearchRequestBody = object({
  max_results: optional(integer),
  filter: optional(string),
  order_by: optional(list(string)),
  page_token: optional(string),
  view_type: optional(ViewType),
});
export interface TrackingExperimentsSearchRequestBody
  extends InputOf<typeof TrackingExperimentsSearchRequestBody> {}

export const TrackingExperimentsSearchRequest = object({
  "X-On-Behalf-Of": optional(string),
  RequestBody: TrackingExperimentsSearchRequestBody,
});
export interface TrackingExperimentsSearchRequest extends InputOf<typeof TrackingExperimentsSearchRequest> {}

/**
 * Both fields may be absent, so treat a page without experiments as an empty list.
 */
export const TrackingExperimentsSearchResponseBody = object({
  experiments: optional(list(components.Experiment)),
  next_page_token: optional(string),
});
export interface TrackingExperimentsSearchResponseBody
  extends ValueOf<typeof TrackingExperimentsSearchResponseBody> {}

/** One page of the experiments, by filter and order. */
export const trackingExperimentsSearch = endpoint({
  id: "trackingExperimentsSearch",
  at: "POST /api/2.0/mlflow/experiments/search",
  request: TrackingExperimentsSearchRequest,
  answers: answer(200, TrackingExperimentsSearchResponseBody),
});
