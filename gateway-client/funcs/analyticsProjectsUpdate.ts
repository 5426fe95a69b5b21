/*
 * Declares the call that changes a project, sending its id together with the changes and reading
 * back the project.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The id sits beside the changes and not among them, because it belongs to the path while
 * `AnalyticsProjectUpdate` describes what to alter.
 */
export const AnalyticsProjectsUpdateRequest = object({
  id: string,
  AnalyticsProjectUpdate: components.AnalyticsProjectUpdate,
});
export interface AnalyticsProjectsUpdateRequest extends InputOf<typeof AnalyticsProjectsUpdateRequest> {}

/** Changes an analytics project. */
export const analyticsProjectsUpdate = endpoint({
  id: "analytics_projects_update",
  at: "PATCH /api/v1/analytics/projects/{id}",
  request: AnalyticsProjectsUpdateRequest,
  answers: answer(200, components.AnalyticsProject),
  errors: typed([400, 401, 403, 404, 409, 413, 415, 429, 500, 503], errors.AnalyticsError),
});
