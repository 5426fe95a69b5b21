/*
 * Describes the GET call that lists the dataset formats, answered with a `FormatList` on 200. No
 * error statuses are typed here, which is why `typed` is not imported.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * An empty object fits this schema, since its one entry is optional.
 */
export const ListFormatsApiV1DatasetsFormatsGetRequest = object({
  "X-On-Behalf-Of": optional(string),
});
export interface ListFormatsApiV1DatasetsFormatsGetRequest
  extends InputOf<typeof ListFormatsApiV1DatasetsFormatsGetRequest> {}

/** The formats in which datasets can be written. */
export const datasetsListFormats = endpoint({
  id: "list_formats_api_v1_datasets_formats_get",
  at: "GET /api/v1/datasets/formats",
  request: ListFormatsApiV1DatasetsFormatsGetRequest,
  answers: answer(200, components.FormatList),
});
