/*
 * Describes the MLflow call that undoes the deletion of a run, and reads the 200 with EmptyAnswer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { EmptyAnswer, RunReference } from "../models/operations/tracking.ts";

/**
 * The run is named by the same RunReference as in the delete call, so its id must be kept after
 * deletion.
 */
export const TrackingRunsRestoreRequest = object({
  "X-On-Behalf-Of": optional(string),
  RequestBody: RunReference,
});
export interface TrackingRunsRestoreRequest extends InputOf<typeof TrackingRunsRestoreRequest> {}

/** Brings a deleted run back. */
export const trackingRunsRestore = endpoint({
  id: "trackingRunsRestore",
  at: "POST /api/2.0/mlflow/runs/restore",
  request: TrackingRunsRestoreRequest,
  answers: answer(200, EmptyAnswer),
});
