import { answer } from "../lib/answers.ts";
import { endpoint, typed, WHOLE_REQUEST } from "../lib/endpoint.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/** Creates an analytics project. */
export const analyticsProjectsCreate = endpoint({
  id: "analytics_projects_create",
  at: "POST /api/v1/analytics/projects",
  request: components.AnalyticsProjectCreate,
  body: WHOLE_REQUEST,
  answers: answer(201, components.AnalyticsProject),
  errors: typed([400, 401, 403, 404, 409, 413, 415, 429, 500, 503], errors.AnalyticsError),
});
