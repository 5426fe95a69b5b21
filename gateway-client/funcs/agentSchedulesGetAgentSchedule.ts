/*
 * Declares the GET that reads one schedule, connecting the agent's and the schedule's ids to an
 * AgentSchedule answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * Both ids are required strings named as in the path; the on-behalf-of header is the one field a
 * caller may leave out.
 */
export const GetAgentScheduleRequest = object({
  agent_id: string,
  schedule_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetAgentScheduleRequest extends InputOf<typeof GetAgentScheduleRequest> {}

/** One schedule. */
export const agentSchedulesGetAgentSchedule = endpoint({
  id: "getAgentSchedule",
  at: "GET /api/v1/agents/{agent_id}/schedules/{schedule_id}",
  request: GetAgentScheduleRequest,
  answers: answer(200, components.AgentSchedule),
  errors: typed([401, 404], errors.ErrorEnvelope),
});
