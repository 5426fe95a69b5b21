/*
 * Declares the call that lists a project's capture keys page by page, on the same path as key
 * creation but with GET for POST.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * Without `limit` a caller asks for 50 keys; `after` has no default, so it stays unset when left
 * out.
 */
export const AnalyticsKeysListRequest = object({
  id: string,
  limit: withDefault(integer, 50),
  after: optional(string),
});
export interface AnalyticsKeysListRequest extends InputOf<typeof AnalyticsKeysListRequest> {}

/** One page of a project's capture keys. */
export const analyticsKeysList = endpoint({
  id: "analytics_keys_list",
  at: "GET /api/v1/analytics/projects/{id}/keys",
  request: AnalyticsKeysListRequest,
  answers: answer(200, components.AnalyticsKeyList),
  errors: typed([400, 401, 403, 404, 409, 413, 415, 429, 500, 503], errors.AnalyticsError),
});
