/*
 * Declares the call that reads one project by id. Update and archive use the same path with PATCH
 * and DELETE, and all three answer with `AnalyticsProject`.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

export const AnalyticsProjectsGetRequest = object({
  id: string,
});
/**
 * Built from the schema above, so a member added there shows up here too.
 */
export interface AnalyticsProjectsGetRequest extends InputOf<typeof AnalyticsProjectsGetRequest> {}

/** One analytics project. */
export const analyticsProjectsGet = endpoint({
  id: "analytics_projects_get",
  at: "GET /api/v1/analytics/projects/{id}",
  request: AnalyticsProjectsGetRequest,
  answers: answer(200, components.AnalyticsProject),
  errors: typed([400, 401, 403, 404, 409, 413, 415, 429, 500, 503], errors.AnalyticsError),
});
