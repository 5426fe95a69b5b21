/*
 * Describes a POST that names a schedule by its id and takes no further settings for the run.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { EvalSchedule } from "../models/operations/evals.ts";

/**
 * The answer is the schedule and not the new run, so a caller who wants the run has to look it up
 * separately.
 */
export const TriggerEvalScheduleRequest = object({
  schedule_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface TriggerEvalScheduleRequest extends InputOf<typeof TriggerEvalScheduleRequest> {}

/** Starts a schedule's run right away. */
export const llmEvalsTriggerSchedule = endpoint({
  id: "triggerEvalSchedule",
  at: "POST /api/v1/llm/evals/schedules/{schedule_id}/trigger",
  request: TriggerEvalScheduleRequest,
  answers: answer(200, EvalSchedule),
});
