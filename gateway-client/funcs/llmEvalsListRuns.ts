/*
 * Describes the GET that pages through evaluation runs, pairing a request of cursor, page size and
 * filters with a 200 answer read as a run list.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import { EvalRunList, EvalRunStatusFilter } from "../models/operations/evals.ts";

/**
 * Without a `limit` the request asks for 20 runs. The filters are independent, so a version can be
 * given here without a suite.
 */
export const ListEvalRunsRequest = object({
  after: optional(string),
  limit: withDefault(integer, 20),
  suite_id: optional(string),
  suite_version: optional(integer),
  status: optional(EvalRunStatusFilter),
  "X-On-Behalf-Of": optional(string),
});
export interface ListEvalRunsRequest extends InputOf<typeof ListEvalRunsRequest> {}

/** One page of the runs, by state, suite and version. */
export const llmEvalsListRuns = endpoint({
  id: "listEvalRuns",
  at: "GET /api/v1/llm/evals/runs",
  request: ListEvalRunsRequest,
  answers: answer(200, EvalRunList),
});
