/*
 * Describes the MLflow call that deletes the experiment named by a reference, and reads the 200
 * with the shared EmptyAnswer schema.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { EmptyAnswer, ExperimentReference } from "../models/operations/tracking.ts";

/**
 * The body is the shared ExperimentReference itself, so a change to that schema also changes what
 * the create call answers.
 */
export const TrackingExperimentsDeleteRequest = object({
  "X-On-Behalf-Of": optional(string),
  RequestBody: ExperimentReference,
});
export interface TrackingExperimentsDeleteRequest extends InputOf<typeof TrackingExperimentsDeleteRequest> {}

/** Deletes an experiment. */
export const trackingExperimentsDelete = endpoint({
  id: "trackingExperimentsDelete",
  at: "POST /api/2.0/mlflow/experiments/delete",
  request: TrackingExperimentsDeleteRequest,
  answers: answer(200, EmptyAnswer),
});
