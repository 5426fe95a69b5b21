/*
 * Describes a PATCH that sends the changes for one schedule and reads the schedule from the 200
 * answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { EvalSchedule } from "../models/operations/evals.ts";

/**
 * `schedule_id` goes into the path, while the changes sit under a key named like this constant.
 * The `components.` prefix makes that key refer to the other schema.
 */
export const UpdateEvalScheduleRequest = object({
  schedule_id: string,
  "X-On-Behalf-Of": optional(string),
  UpdateEvalScheduleRequest: components.UpdateEvalScheduleRequest,
});
export interface UpdateEvalScheduleRequest extends InputOf<typeof UpdateEvalScheduleRequest> {}

/** Changes a schedule. */
export const llmEvalsUpdateSchedule = endpoint({
  id: "updateEvalSchedule",
  at: "PATCH /api/v1/llm/evals/schedules/{schedule_id}",
  request: UpdateEvalScheduleRequest,
  answers: answer(200, EvalSchedule),
});
