/*
 * Declares the POST that pauses a schedule; the action is named by the path's ending, and the
 * answer is an AgentSchedule.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * There is no payload field: the two ids say which schedule, and the fixed "/pause" says what to
 * do.
 */
export const PauseAgentScheduleRequest = object({
  agent_id: string,
  schedule_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface PauseAgentScheduleRequest extends InputOf<typeof PauseAgentScheduleRequest> {}

/** Pauses a schedule. */
export const agentSchedulesPauseAgentSchedule = endpoint({
  id: "pauseAgentSchedule",
  at: "POST /api/v1/agents/{agent_id}/schedules/{schedule_id}/pause",
  request: PauseAgentScheduleRequest,
  answers: answer(200, components.AgentSchedule),
  errors: typed([401, 404, 409], errors.ErrorEnvelope),
});
