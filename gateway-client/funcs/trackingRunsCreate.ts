/*
 * Describes the MLflow call that opens a run inside an existing experiment and answers with the
 * same RunAnswer schema as the call that reads a run.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, list, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { RunAnswer } from "../models/operations/tracking.ts";

/**
 * Just experiment_id is required. The start time is set by the caller as an integer, as MLflow
 * counts times in milliseconds since the epoch.
 */
export const TrackingRunsCreateRequestBody = object({
  experiment_id: string,
  start_time: optional(integer),
  run_name: optional(string),
  tags: optional(list(components.Tag)),
});
export interface TrackingRunsCreateRequestBody extends InputOf<typeof TrackingRunsCreateRequestBody> {}

export const TrackingRunsCreateRequest = object({
  "X-On-Behalf-Of": optional(string),
  RequestBody: TrackingRunsCreateRequestBody,
});
export interface TrackingRunsCreateRequest extends InputOf<typeof TrackingRunsCreateRequest> {}

/** Starts a run in an experiment. */
export const trackingRunsCreate = endpoint({
  id: "trackingRunsCreate",
  at: "POST /api/2.0/mlflow/runs/create",
  request: TrackingRunsCreateRequest,
  answers: answer(200, RunAnswer),
});
