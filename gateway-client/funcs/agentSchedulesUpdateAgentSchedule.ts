/*
 * Declares the POST that changes an existing schedule; the changes go in a payload and the 200
 * answer is an AgentSchedule.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The path equals the one for reading and deleting a schedule, so the method POST is what marks
 * this request as a change.
 */
export const UpdateAgentScheduleRequest = object({
  agent_id: string,
  schedule_id: string,
  "X-On-Behalf-Of": optional(string),
  UpdateAgentScheduleRequest: components.UpdateAgentScheduleRequest,
});
export interface UpdateAgentScheduleRequest extends InputOf<typeof UpdateAgentScheduleRequest> {}

/** Changes a schedule. */
export const agentSchedulesUpdateAgentSchedule = endpoint({
  id: "updateAgentSchedule",
  at: "POST /api/v1/agents/{agent_id}/schedules/{schedule_id}",
  request: UpdateAgentScheduleRequest,
  answers: answer(200, components.AgentSchedule),
  errors: typed([400, 401, 404, 502], errors.ErrorEnvelope),
});
