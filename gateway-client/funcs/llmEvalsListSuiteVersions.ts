/*
 * Describes the GET that pages through the versions of one suite, with schemas for both the
 * request and the page.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import {
  boolean,
  type InputOf,
  integer,
  list,
  literal,
  object,
  optional,
  string,
  type ValueOf,
  withDefault,
} from "../lib/schema.ts";
import { EvalSuiteVersion } from "../models/operations/evals.ts";

/**
 * `suite_id` fills the placeholder in the path and must keep its name. A request without `limit`
 * asks for 20 versions.
 */
export const ListEvalSuiteVersionsRequest = object({
  suite_id: string,
  after: optional(string),
  limit: withDefault(integer, 20),
  "X-On-Behalf-Of": optional(string),
});
export interface ListEvalSuiteVersionsRequest extends InputOf<typeof ListEvalSuiteVersionsRequest> {}

/**
 * The key `object` is a fixed tag with the value "list" and does not clash with the imported
 * `object` function. Both ids are optional, so a page without entries can do without them.
 */
export const ListEvalSuiteVersionsResponseBody = object({
  object: literal("list"),
  data: list(EvalSuiteVersion),
  first_id: optional(string),
  last_id: optional(string),
  has_more: boolean,
});
export interface ListEvalSuiteVersionsResponseBody
  extends ValueOf<typeof ListEvalSuiteVersionsResponseBody> {}

/** One page of a suite's versions. */
export const llmEvalsListSuiteVersions = endpoint({
  id: "listEvalSuiteVersions",
  at: "GET /api/v1/llm/evals/suites/{suite_id}/versions",
  request: ListEvalSuiteVersionsRequest,
  answers: answer(200, ListEvalSuiteVersionsResponseBody),
});
