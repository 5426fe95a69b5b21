/*
 * Declares the call that makes a capture key, sending the project's id and the key's settings.
 * Success is 201 here, not the 200 that listing and revoking keys answer with.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

export const AnalyticsKeysCreateRequest = object({
  id: string,
  AnalyticsKeyCreate: components.AnalyticsKeyCreate,
});
/**
 * Schema and type can share one name, since TypeScript keeps values and types apart.
 */
export interface AnalyticsKeysCreateRequest extends InputOf<typeof AnalyticsKeysCreateRequest> {}

/** Creates a capture key for a project; only this answer holds the key itself. */
export const analyticsKeysCreate = endpoint({
  id: "analytics_keys_create",
  at: "POST /api/v1/analytics/projects/{id}/keys",
  request: AnalyticsKeysCreateRequest,
  answers: answer(201, components.AnalyticsCreatedCaptureKey),
  errors: typed([400, 401, 403, 404, 409, 413, 415, 429, 500, 503], errors.AnalyticsError),
});
