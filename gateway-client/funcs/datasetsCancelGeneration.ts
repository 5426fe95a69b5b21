/*
 * Declares the call that cancels a generation. Success and failure are kept apart: a 200 carries
 * the generation, while a 422 is listed under errors with its own validation type.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The long name follows the operation id of the endpoint below. The generation_id field must match
 * the slot in the path.
 */
export const CancelGenerationApiV1DatasetsGenerationsGenerationIdCancelPostRequest = object({
  generation_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface CancelGenerationApiV1DatasetsGenerationsGenerationIdCancelPostRequest
  extends InputOf<typeof CancelGenerationApiV1DatasetsGenerationsGenerationIdCancelPostRequest> {}

/** Stops a generation that is still running. */
export const datasetsCancelGeneration = endpoint({
  id: "cancel_generation_api_v1_datasets_generations__generation_id__cancel_post",
  at: "POST /api/v1/datasets/generations/{generation_id}/cancel",
  request: CancelGenerationApiV1DatasetsGenerationsGenerationIdCancelPostRequest,
  answers: answer(200, components.Generation),
  errors: typed([422], errors.HTTPValidationError),
});
