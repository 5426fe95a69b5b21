/*
 * Declares the DELETE for a schedule and, unlike its sibling schedule endpoints, defines the
 * answer's schema here instead of taking it from components.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { boolean, enumeration, type InputOf, object, optional, string, type ValueOf } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";

export const DeleteAgentScheduleRequest = object({
  agent_id: string,
  schedule_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteAgentScheduleRequest extends InputOf<typeof DeleteAgentScheduleRequest> {}

/**
 * The constant maps a readable key to the wire text "agent.schedule.deleted"; the type of the same
 * name covers the values, not the keys.
 */
export const DeleteAgentScheduleObject = enumeration({ AgentScheduleDeleted: "agent.schedule.deleted" });
export type DeleteAgentScheduleObject = ValueOf<typeof DeleteAgentScheduleObject>;

/**
 * The property called object is a field of the answer; the call to object around it is the schema
 * builder.
 */
export const DeleteAgentScheduleResponseBody = object({
  object: DeleteAgentScheduleObject,
  id: string,
  deleted: boolean,
});
export interface DeleteAgentScheduleResponseBody extends ValueOf<typeof DeleteAgentScheduleResponseBody> {}

/** Deletes a schedule. */
export const agentSchedulesDeleteAgentSchedule = endpoint({
  id: "deleteAgentSchedule",
  at: "DELETE /api/v1/agents/{agent_id}/schedules/{schedule_id}",
  request: DeleteAgentScheduleRequest,
  answers: answer(200, DeleteAgentScheduleResponseBody),
  errors: typed([401, 404], errors.ErrorEnvelope),
});
