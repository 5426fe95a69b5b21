/*
 * Declares the call that archives a project. The verb is DELETE, yet the answer is a 200 with the
 * project, and `analyticsProjectsList` has a switch for including archived ones.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The project's id is the whole request; no body goes along.
 */
export const AnalyticsProjectsArchiveRequest = object({
  id: string,
});
export interface AnalyticsProjectsArchiveRequest extends InputOf<typeof AnalyticsProjectsArchiveRequest> {}

/** Archives an analytics project. */
export const analyticsProjectsArchive = endpoint({
  id: "analytics_projects_archive",
  at: "DELETE /api/v1/analytics/projects/{id}",
  request: AnalyticsProjectsArchiveRequest,
  answers: answer(200, components.AnalyticsProject),
  errors: typed([400, 401, 403, 404, 409, 413, 415, 429, 500, 503], errors.AnalyticsError),
});
