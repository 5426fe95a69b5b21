/*
 * Describes the MLflow call that reads one experiment by its name, for callers who don't hold the
 * id that the other lookup requires.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { ExperimentAnswer } from "../models/operations/tracking.ts";

/**
 * The key is experiment_name here, whereas the create call takes the same name as plain name.
 */
export const TrackingExperimentsGetByNameRequest = object({
  experiment_name: string,
  "X-On-Behalf-Of": optional(string),
});
export interface TrackingExperimentsGetByNameRequest
  extends InputOf<typeof TrackingExperimentsGetByNameRequest> {}

/** One experiment, by its name. */
export const trackingExperimentsGetByName = endpoint({
  id: "trackingExperimentsGetByName",
  at: "GET /api/2.0/mlflow/experiments/get-by-name",
  request: TrackingExperimentsGetByNameRequest,
  answers: answer(200, ExperimentAnswer),
});
