/*
 * Describes the GET for the runs behind a suite's leaderboard, which come back as one list of runs
 * plus a list of groups. Paging works by a cursor: `next_cursor` from one answer goes into
 * `cursor` of the next request. This differs from the lists that page with `after` and `has_more`.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import {
  boolean,
  type InputOf,
  integer,
  list,
  literal,
  nullable,
  object,
  optional,
  string,
  type ValueOf,
  withDefault,
} from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { EvalRun } from "../models/operations/evals.ts";

/**
 * The size is set per group and not per page: `per_group` is 5 unless given, so three groups could
 * bring up to 15 runs.
 */
export const ListEvalSuiteLeaderboardRunsRequest = object({
  suite_id: string,
  suite_version: optional(integer),
  per_group: withDefault(integer, 5),
  model: optional(string),
  cursor: optional(string),
  "X-On-Behalf-Of": optional(string),
});
export interface ListEvalSuiteLeaderboardRunsRequest
  extends InputOf<typeof ListEvalSuiteLeaderboardRunsRequest> {}

/**
 * `next_cursor` is nullable and not optional, so test it for null before asking for another page.
 */
export const ListEvalSuiteLeaderboardRunsResponseBody = object({
  object: literal("eval.leaderboard_runs"),
  data: list(EvalRun),
  groups: list(components.EvalLeaderboardRunGroup),
  truncated: boolean,
  next_cursor: nullable(string),
});
export interface ListEvalSuiteLeaderboardRunsResponseBody
  extends ValueOf<typeof ListEvalSuiteLeaderboardRunsResponseBody> {}

/** One page of the runs behind a suite's ranking. */
export const llmEvalsListSuiteLeaderboardRuns = endpoint({
  id: "listEvalSuiteLeaderboardRuns",
  at: "GET /api/v1/llm/evals/suites/{suite_id}/leaderboard-runs",
  request: ListEvalSuiteLeaderboardRunsRequest,
  answers: answer(200, ListEvalSuiteLeaderboardRunsResponseBody),
});
