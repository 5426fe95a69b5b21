/*
 * Describes the MLflow call that ties datasets to a run as its inputs, and reads the 200 with
 * EmptyAnswer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, list, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { EmptyAnswer } from "../models/operations/tracking.ts";

/**
 * Unlike the lists of the log-batch call, datasets is required: a caller with nothing to record
 * must still pass a list, which the schema lets be empty or skip the call.
 */
export const TrackingRunsLogInputsRequestBody = object({
  run_id: string,
  datasets: list(components.DatasetInput),
});
export interface TrackingRunsLogInputsRequestBody extends InputOf<typeof TrackingRunsLogInputsRequestBody> {}

export const TrackingRunsLogInputsRequest = object({
  "X-On-Behalf-Of": optional(string),
  RequestBody: TrackingRunsLogInputsRequestBody,
});
export interface TrackingRunsLogInputsRequest extends InputOf<typeof TrackingRunsLogInputsRequest> {}

/** Records the datasets that a run used. */
export const trackingRunsLogInputs = endpoint({
  id: "trackingRunsLogInputs",
  at: "POST /api/2.0/mlflow/runs/log-inputs",
  request: TrackingRunsLogInputsRequest,
  answers: answer(200, EmptyAnswer),
});
