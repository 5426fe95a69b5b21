/*
 * Describes the MLflow call that reads one run by its id.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { RunAnswer } from "../models/operations/tracking.ts";

/**
 * The run_id stands at the top level because this is a GET; the calls that change a run put it in
 * RequestBody.
 */
export const TrackingRunsGetRequest = object({
  run_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface TrackingRunsGetRequest extends InputOf<typeof TrackingRunsGetRequest> {}

/** One run with all that was recorded. */
export const trackingRunsGet = endpoint({
  id: "trackingRunsGet",
  at: "GET /api/2.0/mlflow/runs/get",
  request: TrackingRunsGetRequest,
  answers: answer(200, RunAnswer),
});
