/*
 * Describes the GET call that lists generations page by page, with filters on state, generator,
 * output repository and creation time. The filters and paging values form the request schema, and
 * `endpoint` ties it to a 200 `PageGeneration` and a typed 422.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import {
  dateTime,
  enumeration,
  type InputOf,
  integer,
  nullable,
  object,
  optional,
  string,
  withDefault,
} from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";
import { SortOrder } from "../models/operations/sorting.ts";

/**
 * Adding a state here also widens the `State` type below, because that type is derived from this
 * value.
 */
export const State = enumeration({
  Pending: "pending",
  Running: "running",
  Publishing: "publishing",
  Succeeded: "succeeded",
  Failed: "failed",
  Cancelling: "cancelling",
  Cancelled: "cancelled",
});
export type State = InputOf<typeof State>;

/**
 * With nothing passed, `limit` becomes 20 and `order` "desc", where the log listing starts from
 * 100 and "asc". The filters accept null as well as absence.
 */
export const ListGenerationsApiV1DatasetsGenerationsGetRequest = object({
  state: optional(nullable(State)),
  generator_id: optional(nullable(string)),
  output_repo: optional(nullable(string)),
  created_after: optional(nullable(dateTime)),
  created_before: optional(nullable(dateTime)),
  limit: withDefault(integer, 20),
  cursor: optional(nullable(string)),
  order: withDefault(SortOrder, "desc"),
  "X-On-Behalf-Of": optional(string),
});
export interface ListGenerationsApiV1DatasetsGenerationsGetRequest
  extends InputOf<typeof ListGenerationsApiV1DatasetsGenerationsGetRequest> {}

/** One page of the generations. */
export const datasetsListGenerations = endpoint({
  id: "list_generations_api_v1_datasets_generations_get",
  at: "GET /api/v1/datasets/generations",
  request: ListGenerationsApiV1DatasetsGenerationsGetRequest,
  answers: answer(200, components.PageGeneration),
  errors: typed([422], errors.HTTPValidationError),
});
