/*
 * Describes the MLflow call that deletes the run named by a reference, and reads the 200 with
 * EmptyAnswer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { EmptyAnswer, RunReference } from "../models/operations/tracking.ts";

/**
 * The restore call takes the same RunReference body, so what was sent here can be sent there to
 * undo it.
 */
export const TrackingRunsDeleteRequest = object({
  "X-On-Behalf-Of": optional(string),
  RequestBody: RunReference,
});
export interface TrackingRunsDeleteRequest extends InputOf<typeof TrackingRunsDeleteRequest> {}

/** Deletes a run. */
export const trackingRunsDelete = endpoint({
  id: "trackingRunsDelete",
  at: "POST /api/2.0/mlflow/runs/delete",
  request: TrackingRunsDeleteRequest,
  answers: answer(200, EmptyAnswer),
});
