/*
 * Declares the DELETE for an agent and defines the confirmation it answers with here, built from a
 * fixed marker, an id and a flag.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { boolean, enumeration, type InputOf, object, optional, string, type ValueOf } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";

export const DeleteAgentRequest = object({
  agent_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteAgentRequest extends InputOf<typeof DeleteAgentRequest> {}

/**
 * Callers may write DeleteAgentObject.AgentDeleted for the wire text "agent.deleted".
 */
export const DeleteAgentObject = enumeration({ AgentDeleted: "agent.deleted" });
export type DeleteAgentObject = ValueOf<typeof DeleteAgentObject>;

/**
 * Derived types follow this schema, so a field added here also appears in the interface below.
 */
export const DeleteAgentResponseBody = object({
  object: DeleteAgentObject,
  id: string,
  deleted: boolean,
});
export interface DeleteAgentResponseBody extends ValueOf<typeof DeleteAgentResponseBody> {}

/** Deletes an agent. */
export const agentsDeleteAgent = endpoint({
  id: "deleteAgent",
  at: "DELETE /api/v1/agents/{agent_id}",
  request: DeleteAgentRequest,
  answers: answer(200, DeleteAgentResponseBody),
  errors: typed([401, 404, 409], errors.ErrorEnvelope),
});
