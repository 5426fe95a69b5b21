/*
 * Describes the read of one evaluation schedule, in the same schema that creating a schedule
 * returns.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { EvalSchedule } from "../models/operations/evals.ts";

/**
 * A missing schedule_id would leave the route's placeholder unfilled, so the field is required.
 */
export const GetEvalScheduleRequest = object({
  schedule_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetEvalScheduleRequest extends InputOf<typeof GetEvalScheduleRequest> {}

/** One schedule. */
export const llmEvalsGetSchedule = endpoint({
  id: "getEvalSchedule",
  at: "GET /api/v1/llm/evals/schedules/{schedule_id}",
  request: GetEvalScheduleRequest,
  answers: answer(200, EvalSchedule),
});
