/*
 * Describes the GET call that reads one generation by its id. The request schema and the
 * `Generation` body for status 200 meet in `endpoint`, with 422 as the one status typed as an
 * error.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * `generation_id` is required and matches the slot in the path by name; the header entry may be
 * left out.
 */
export const GetGenerationApiV1DatasetsGenerationsGenerationIdGetRequest = object({
  generation_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetGenerationApiV1DatasetsGenerationsGenerationIdGetRequest
  extends InputOf<typeof GetGenerationApiV1DatasetsGenerationsGenerationIdGetRequest> {}

/** One generation. */
export const datasetsGetGeneration = endpoint({
  id: "get_generation_api_v1_datasets_generations__generation_id__get",
  at: "GET /api/v1/datasets/generations/{generation_id}",
  request: GetGenerationApiV1DatasetsGenerationsGenerationIdGetRequest,
  answers: answer(200, components.Generation),
  errors: typed([422], errors.HTTPValidationError),
});
