/*
 * Describes the MLflow call that reads one experiment by its id, with the same answer schema as
 * the lookup by name.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { ExperimentAnswer } from "../models/operations/tracking.ts";

/**
 * A GET carries no body here, so experiment_id sits at the top level without a RequestBody.
 */
export const TrackingExperimentsGetRequest = object({
  experiment_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface TrackingExperimentsGetRequest extends InputOf<typeof TrackingExperimentsGetRequest> {}

/** One experiment, by its id. */
export const trackingExperimentsGet = endpoint({
  id: "trackingExperimentsGet",
  at: "GET /api/2.0/mlflow/experiments/get",
  request: TrackingExperimentsGetRequest,
  answers: answer(200, ExperimentAnswer),
});
