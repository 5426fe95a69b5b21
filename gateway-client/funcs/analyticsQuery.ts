/*
 * Declares the call that runs a query over a project's events. It is a POST although it reads: the
 * query is a structured value of its own beside the id.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * Two schemas go by this name: the outer one adds the project's id, and the one from `components`
 * is the query.
 */
export const AnalyticsQueryRequest = object({
  id: string,
  AnalyticsQueryRequest: components.AnalyticsQueryRequest,
});
export interface AnalyticsQueryRequest extends InputOf<typeof AnalyticsQueryRequest> {}

/** Counts a project's events over time, by filter and group. */
export const analyticsQuery = endpoint({
  id: "analytics_query",
  at: "POST /api/v1/analytics/projects/{id}/query",
  request: AnalyticsQueryRequest,
  answers: answer(200, components.AnalyticsQueryResponse),
  errors: typed([400, 401, 403, 404, 409, 413, 415, 429, 500, 503], errors.AnalyticsError),
});
