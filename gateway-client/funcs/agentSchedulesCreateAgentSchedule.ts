/*
 * Declares the POST that creates a schedule under an agent, answering 201 with the AgentSchedule
 * schema that reading, changing, pausing and resuming also use.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * No schedule_id appears because the schedule doesn't exist yet; the inner field holds its
 * settings, described in components.
 */
export const CreateAgentScheduleRequest = object({
  agent_id: string,
  "X-On-Behalf-Of": optional(string),
  CreateAgentScheduleRequest: components.CreateAgentScheduleRequest,
});
export interface CreateAgentScheduleRequest extends InputOf<typeof CreateAgentScheduleRequest> {}

/** Adds a schedule by which the gateway starts runs of the saved agent. */
export const agentSchedulesCreateAgentSchedule = endpoint({
  id: "createAgentSchedule",
  at: "POST /api/v1/agents/{agent_id}/schedules",
  request: CreateAgentScheduleRequest,
  answers: answer(201, components.AgentSchedule),
  errors: typed([400, 401, 404, 502], errors.ErrorEnvelope),
});
