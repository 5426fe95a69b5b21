/*
 * Describes the GET for the runs of one schedule, with the same filters, page size and answer type
 * as the general list of runs.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import { EvalRunList, EvalRunStatusFilter } from "../models/operations/evals.ts";

/**
 * `schedule_id` is required because it fills the placeholder of that name in the path, so rename
 * both together. The other fields may be left out, and `limit` then becomes 20.
 */
export const ListEvalScheduleRunsRequest = object({
  schedule_id: string,
  after: optional(string),
  limit: withDefault(integer, 20),
  suite_id: optional(string),
  suite_version: optional(integer),
  status: optional(EvalRunStatusFilter),
  "X-On-Behalf-Of": optional(string),
});
export interface ListEvalScheduleRunsRequest extends InputOf<typeof ListEvalScheduleRunsRequest> {}

/** One page of the runs that a schedule has started. */
export const llmEvalsListScheduleRuns = endpoint({
  id: "listEvalScheduleRuns",
  at: "GET /api/v1/llm/evals/schedules/{schedule_id}/runs",
  request: ListEvalScheduleRunsRequest,
  answers: answer(200, EvalRunList),
});
