/*
 * Describes the MLflow call that sets one tag of a run, and reads the 200 with EmptyAnswer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { EmptyAnswer, RunEntry } from "../models/operations/tracking.ts";

/**
 * The body is the RunEntry that log-parameter also takes, so the path alone tells the two requests
 * apart.
 */
export const TrackingRunsSetTagRequest = object({
  "X-On-Behalf-Of": optional(string),
  RequestBody: RunEntry,
});
export interface TrackingRunsSetTagRequest extends InputOf<typeof TrackingRunsSetTagRequest> {}

/** Sets a tag of a run. */
export const trackingRunsSetTag = endpoint({
  id: "trackingRunsSetTag",
  at: "POST /api/2.0/mlflow/runs/set-tag",
  request: TrackingRunsSetTagRequest,
  answers: answer(200, EmptyAnswer),
});
