/*
 * Declares the call that lists projects a page at a time, with optional filters by team and
 * ownership.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { enumeration, type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The flag is text: a caller passes "true" or "false", not a boolean.
 */
export const IncludeArchived = enumeration({ True: "true", False: "false" });
export type IncludeArchived = InputOf<typeof IncludeArchived>;

export const Ownership = enumeration({ Team: "team", Organization: "organization" });
export type Ownership = InputOf<typeof Ownership>;

/**
 * For an empty request, `limit` becomes 50 and `include_archived` becomes "false", while `after`,
 * `team_id` and `ownership` stay unset, so no team or ownership filter is chosen on the caller's
 * behalf.
 */
export const AnalyticsProjectsListRequest = object({
  limit: withDefault(integer, 50),
  after: optional(string),
  include_archived: withDefault(IncludeArchived, "false"),
  team_id: optional(string),
  ownership: optional(Ownership),
});
export interface AnalyticsProjectsListRequest extends InputOf<typeof AnalyticsProjectsListRequest> {}

/** One page of the analytics projects. */
export const analyticsProjectsList = endpoint({
  id: "analytics_projects_list",
  at: "GET /api/v1/analytics/projects",
  request: AnalyticsProjectsListRequest,
  answers: answer(200, components.AnalyticsProjectList),
  errors: typed([400, 401, 403, 404, 409, 413, 415, 429, 500, 503], errors.AnalyticsError),
});
