/*
 * Declares the visitor search, built just like the event search: project id plus a search object
 * in, one 200 shape out, and a shared `AnalyticsError` for the ten listed failures.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

export const AnalyticsVisitorsSearchRequest = object({
  id: string,
  AnalyticsVisitorSearchRequest: components.AnalyticsVisitorSearchRequest,
});
/**
 * An input type, so it describes what a caller passes in, not what comes back.
 */
export interface AnalyticsVisitorsSearchRequest extends InputOf<typeof AnalyticsVisitorsSearchRequest> {}

/** One page of a project's visitors, by filter. */
export const analyticsVisitorsSearch = endpoint({
  id: "analytics_visitors_search",
  at: "POST /api/v1/analytics/projects/{id}/visitors/search",
  request: AnalyticsVisitorsSearchRequest,
  answers: answer(200, components.AnalyticsVisitorSearchResponse),
  errors: typed([400, 401, 403, 404, 409, 413, 415, 429, 500, 503], errors.AnalyticsError),
});
