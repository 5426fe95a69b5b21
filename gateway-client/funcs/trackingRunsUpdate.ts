/*
 * Describes the MLflow call that changes a run after its creation. The caller sends the run's id
 * with the fields to change, and the answer may carry the run's info.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { enumeration, type InputOf, integer, object, optional, string, type ValueOf } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * Keys are the names used in code and values are the strings in the request: Status.Finished
 * stands for "FINISHED".
 */
export const Status = enumeration({
  Running: "RUNNING",
  Scheduled: "SCHEDULED",
  Finished: "FINISHED",
  Failed: "FAILED",
  Killed: "KILLED",
});
export type Status = InputOf<typeof Status>;

/**
 * Only run_id is required. Status and end_time are separate fields, so a caller who finishes a run
 * and wants its end recorded should send both.
 */
export const TrackingRunsUpdateRequestBody = object({
  run_id: string,
  status: optional(Status),
  end_time: optional(integer),
  run_name: optional(string),
});
export interface TrackingRunsUpdateRequestBody extends InputOf<typeof TrackingRunsUpdateRequestBody> {}

export const TrackingRunsUpdateRequest = object({
  "X-On-Behalf-Of": optional(string),
  RequestBody: TrackingRunsUpdateRequestBody,
});
export interface TrackingRunsUpdateRequest extends InputOf<typeof TrackingRunsUpdateRequest> {}

export const TrackingRunsUpdateResponseBody = object({
  run_info: optional(components.RunInfo),
});
export interface TrackingRunsUpdateResponseBody extends ValueOf<typeof TrackingRunsUpdateResponseBody> {}

/** Changes a run's status, end or name. */
export const trackingRunsUpdate = endpoint({
  id: "trackingRunsUpdate",
  at: "POST /api/2.0/mlflow/runs/update",
  request: TrackingRunsUpdateRequest,
  answers: answer(200, TrackingRunsUpdateResponseBody),
});
