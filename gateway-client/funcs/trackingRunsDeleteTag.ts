/*
 * Describes the MLflow call that removes one tag from a run, and reads the 200 with EmptyAnswer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { EmptyAnswer } from "../models/operations/tracking.ts";

/**
 * A tag is addressed by run and key together, both required. No value is sent, so the caller
 * needn't know what the tag holds.
 */
export const TrackingRunsDeleteTagRequestBody = object({
  run_id: string,
  key: string,
});
export interface TrackingRunsDeleteTagRequestBody extends InputOf<typeof TrackingRunsDeleteTagRequestBody> {}

export const TrackingRunsDeleteTagRequest = object({
  "X-On-Behalf-Of": optional(string),
  RequestBody: TrackingRunsDeleteTagRequestBody,
});
export interface TrackingRunsDeleteTagRequest extends InputOf<typeof TrackingRunsDeleteTagRequest> {}

/** Removes a tag of a run. */
export const trackingRunsDeleteTag = endpoint({
  id: "trackingRunsDeleteTag",
  at: "POST /api/2.0/mlflow/runs/delete-tag",
  request: TrackingRunsDeleteTagRequest,
  answers: answer(200, EmptyAnswer),
});
