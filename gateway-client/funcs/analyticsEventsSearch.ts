/*
 * Declares the call that searches a project's events, a POST whose request pairs the project's id
 * with the search itself. One 200 shape is read back, and the ten listed statuses share
 * `AnalyticsError`.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * `id` matches the `{id}` slot in the path, so the two names must change together.
 */
export const AnalyticsEventsSearchRequest = object({
  id: string,
  AnalyticsEventSearchRequest: components.AnalyticsEventSearchRequest,
});
export interface AnalyticsEventsSearchRequest extends InputOf<typeof AnalyticsEventsSearchRequest> {}

/** One page of a project's events, by filter and time. */
export const analyticsEventsSearch = endpoint({
  id: "analytics_events_search",
  at: "POST /api/v1/analytics/projects/{id}/events/search",
  request: AnalyticsEventsSearchRequest,
  answers: answer(200, components.AnalyticsEventSearchResponse),
  errors: typed([400, 401, 403, 404, 409, 413, 415, 429, 500, 503], errors.AnalyticsError),
});
