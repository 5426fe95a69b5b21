/*
 * Describes the GET call that reads one generator by its id. The request schema and a 200 body of
 * `GeneratorDetail` are joined by `endpoint`, and a 422 becomes a typed `HTTPValidationError`.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * `generator_id` has no default, so a request without it does not fit the schema; its name must
 * match the path slot.
 */
export const GetGeneratorApiV1DatasetsGeneratorsGeneratorIdGetRequest = object({
  generator_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetGeneratorApiV1DatasetsGeneratorsGeneratorIdGetRequest
  extends InputOf<typeof GetGeneratorApiV1DatasetsGeneratorsGeneratorIdGetRequest> {}

/** One generator with its parameters. */
export const datasetsGetGenerator = endpoint({
  id: "get_generator_api_v1_datasets_generators__generator_id__get",
  at: "GET /api/v1/datasets/generators/{generator_id}",
  request: GetGeneratorApiV1DatasetsGeneratorsGeneratorIdGetRequest,
  answers: answer(200, components.GeneratorDetail),
  errors: typed([422], errors.HTTPValidationError),
});
