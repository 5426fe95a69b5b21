/*
 * Declares the call that revokes one capture key, named by its project and its own id. The answer
 * is the capture key rather than an empty body.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * Both strings fill slots in the path, so neither may be optional.
 */
export const AnalyticsKeysRevokeRequest = object({
  id: string,
  keyId: string,
});
export interface AnalyticsKeysRevokeRequest extends InputOf<typeof AnalyticsKeysRevokeRequest> {}

/** Revokes a capture key. */
export const analyticsKeysRevoke = endpoint({
  id: "analytics_keys_revoke",
  at: "DELETE /api/v1/analytics/projects/{id}/keys/{keyId}",
  request: AnalyticsKeysRevokeRequest,
  answers: answer(200, components.AnalyticsCaptureKey),
  errors: typed([400, 401, 403, 404, 409, 413, 415, 429, 500, 503], errors.AnalyticsError),
});
