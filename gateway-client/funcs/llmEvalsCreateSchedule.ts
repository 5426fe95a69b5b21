/*
 * Describes the call that creates an evaluation schedule and reads it back in the schema that the
 * single-schedule read also uses.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { EvalSchedule } from "../models/operations/evals.ts";

/**
 * The schedule's settings are nested under CreateEvalScheduleRequest, beside the optional
 * X-On-Behalf-Of.
 */
export const CreateEvalScheduleRequest = object({
  "X-On-Behalf-Of": optional(string),
  CreateEvalScheduleRequest: components.CreateEvalScheduleRequest,
});
export interface CreateEvalScheduleRequest extends InputOf<typeof CreateEvalScheduleRequest> {}

/** Adds a schedule by which a suite runs again and again. */
export const llmEvalsCreateSchedule = endpoint({
  id: "createEvalSchedule",
  at: "POST /api/v1/llm/evals/schedules",
  request: CreateEvalScheduleRequest,
  answers: answer(200, EvalSchedule),
});
