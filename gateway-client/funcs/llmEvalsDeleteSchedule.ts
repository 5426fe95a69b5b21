/*
 * Describes the DELETE call for an evaluation schedule, answered with a deletion record in place
 * of the schedule.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * This takes the schedule's own id; the id of a suite or run does not belong here.
 */
export const DeleteEvalScheduleRequest = object({
  schedule_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteEvalScheduleRequest extends InputOf<typeof DeleteEvalScheduleRequest> {}

/** Removes a schedule. */
export const llmEvalsDeleteSchedule = endpoint({
  id: "deleteEvalSchedule",
  at: "DELETE /api/v1/llm/evals/schedules/{schedule_id}",
  request: DeleteEvalScheduleRequest,
  answers: answer(200, components.EvalScheduleDeletedObject),
});
