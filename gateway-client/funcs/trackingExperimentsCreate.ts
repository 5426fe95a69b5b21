/*
 * Describes the MLflow call that creates an experiment from a name and optional tags. Its answer
 * uses ExperimentReference, the same schema that the delete call takes as its body.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, list, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { ExperimentReference } from "../models/operations/tracking.ts";

export const TrackingExperimentsCreateRequestBody = object({
  name: string,
  tags: optional(list(components.Tag)),
});
export interface TrackingExperimentsCreateRequestBody
  extends InputOf<typeof TrackingExperimentsCreateRequestBody> {}

/**
 * X-On-Behalf-Of stays beside RequestBody, not inside it, so the acting identity is kept apart
 * from the experiment's own data.
 */
export const TrackingExperimentsCreateRequest = object({
  "X-On-Behalf-Of": optional(string),
  RequestBody: TrackingExperimentsCreateRequestBody,
});
export interface TrackingExperimentsCreateRequest extends InputOf<typeof TrackingExperimentsCreateRequest> {}

/** Creates an experiment. */
export const trackingExperimentsCreate = endpoint({
  id: "trackingExperimentsCreate",
  at: "POST /api/2.0/mlflow/experiments/create",
  request: TrackingExperimentsCreateRequest,
  answers: answer(200, ExperimentReference),
});
