/*
 * Describes the GET call that lists the generators, answered with a `GeneratorList` on 200. It
 * takes no filter or paging entries and types no error statuses of its own.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The single entry is optional, so a caller may pass an empty object.
 */
export const ListGeneratorsApiV1DatasetsGeneratorsGetRequest = object({
  "X-On-Behalf-Of": optional(string),
});
export interface ListGeneratorsApiV1DatasetsGeneratorsGetRequest
  extends InputOf<typeof ListGeneratorsApiV1DatasetsGeneratorsGetRequest> {}

/** The generators that can make datasets. */
export const datasetsListGenerators = endpoint({
  id: "list_generators_api_v1_datasets_generators_get",
  at: "GET /api/v1/datasets/generators",
  request: ListGeneratorsApiV1DatasetsGeneratorsGetRequest,
  answers: answer(200, components.GeneratorList),
});
