/*
 * Describes the MLflow call that records one parameter of a run, and reads the 200 with
 * EmptyAnswer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { EmptyAnswer, RunEntry } from "../models/operations/tracking.ts";

/**
 * RunEntry is also the body of the set-tag call, so a change to it for parameters reaches tags
 * too.
 */
export const TrackingRunsLogParameterRequest = object({
  "X-On-Behalf-Of": optional(string),
  RequestBody: RunEntry,
});
export interface TrackingRunsLogParameterRequest extends InputOf<typeof TrackingRunsLogParameterRequest> {}

/** Records a parameter. */
export const trackingRunsLogParameter = endpoint({
  id: "trackingRunsLogParameter",
  at: "POST /api/2.0/mlflow/runs/log-parameter",
  request: TrackingRunsLogParameterRequest,
  answers: answer(200, EmptyAnswer),
});
