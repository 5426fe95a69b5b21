/*
 * Describes the GET that pages through schedules, with its own schema for the page that comes back
 * as well as for the request.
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
import { EvalSchedule } from "../models/operations/evals.ts";

/**
 * `enabled` is a string and not a boolean, so callers pass text for it. A left-out `limit` means
 * 20.
 */
export const ListEvalSchedulesRequest = object({
  after: optional(string),
  limit: withDefault(integer, 20),
  suite_id: optional(string),
  enabled: optional(string),
  "X-On-Behalf-Of": optional(string),
});
export interface ListEvalSchedulesRequest extends InputOf<typeof ListEvalSchedulesRequest> {}

/**
 * `has_more` is always part of a page, but `first_id` and `last_id` are optional, so code that
 * moves on to the next page must handle a missing id.
 */
export const ListEvalSchedulesResponseBody = object({
  object: literal("list"),
  data: list(EvalSchedule),
  first_id: optional(string),
  last_id: optional(string),
  has_more: boolean,
});
export interface ListEvalSchedulesResponseBody extends ValueOf<typeof ListEvalSchedulesResponseBody> {}

/** One page of the schedules. */
export const llmEvalsListSchedules = endpoint({
  id: "listEvalSchedules",
  at: "GET /api/v1/llm/evals/schedules",
  request: ListEvalSchedulesRequest,
  answers: answer(200, ListEvalSchedulesResponseBody),
});
