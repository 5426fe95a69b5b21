/*
 * Declares the POST that submits analytics events; it names its own security scheme, answers 202,
 * meaning accepted rather than finished, and describes failures with AnalyticsError instead of
 * ErrorEnvelope.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The batch sits in the inner field, whose schema lives in components; the path takes no ids.
 */
export const AnalyticsCaptureRequest = object({
  "X-On-Behalf-Of": optional(string),
  AnalyticsCaptureRequest: components.AnalyticsCaptureRequest,
});
export interface AnalyticsCaptureRequest extends InputOf<typeof AnalyticsCaptureRequest> {}

/** Sends a batch of events, which counts once for each idempotency key. */
export const analyticsCapture = endpoint({
  id: "analytics_capture",
  at: "POST /api/v1/analytics/capture",
  request: AnalyticsCaptureRequest,
  security: ["analyticsCaptureKey"],
  answers: answer(202, components.AnalyticsCaptureResponse),
  errors: typed([400, 401, 403, 404, 409, 413, 415, 429, 500, 503], errors.AnalyticsError),
});
