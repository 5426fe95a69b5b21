/*
 * Declares the POST that resumes a schedule, the counterpart of agentSchedulesPauseAgentSchedule
 * with the same request fields, answer schema and error statuses.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * Kept as its own schema though its fields equal those for pausing, so a field added to one
 * doesn't reach the other.
 */
export const ResumeAgentScheduleRequest = object({
  agent_id: string,
  schedule_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface ResumeAgentScheduleRequest extends InputOf<typeof ResumeAgentScheduleRequest> {}

/** Resumes a paused schedule. */
export const agentSchedulesResumeAgentSchedule = endpoint({
  id: "resumeAgentSchedule",
  at: "POST /api/v1/agents/{agent_id}/schedules/{schedule_id}/resume",
  request: ResumeAgentScheduleRequest,
  answers: answer(200, components.AgentSchedule),
  errors: typed([401, 404, 409], errors.ErrorEnvelope),
});
