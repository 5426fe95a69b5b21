/*
 * Describes the GET call that reads one dataset format by its id. The request schema goes into
 * `endpoint`, which ties it to a 200 body of `FormatDetail` and a typed 422.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * `format_id` is spelled like the `{format_id}` slot in the path, so rename both together.
 */
export const GetFormatApiV1DatasetsFormatsFormatIdGetRequest = object({
  format_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetFormatApiV1DatasetsFormatsFormatIdGetRequest
  extends InputOf<typeof GetFormatApiV1DatasetsFormatsFormatIdGetRequest> {}

/** One dataset format. */
export const datasetsGetFormat = endpoint({
  id: "get_format_api_v1_datasets_formats__format_id__get",
  at: "GET /api/v1/datasets/formats/{format_id}",
  request: GetFormatApiV1DatasetsFormatsFormatIdGetRequest,
  answers: answer(200, components.FormatDetail),
  errors: typed([422], errors.HTTPValidationError),
});
