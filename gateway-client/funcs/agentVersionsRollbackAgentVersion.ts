/*
 * Declares the POST that rolls an agent back to a numbered version; the answer is described by
 * Agent, not by AgentVersion.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * Here version names the configuration to return to, not the number that the rollback's new
 * version will get.
 */
export const RollbackAgentVersionRequest = object({
  agent_id: string,
  version: integer,
  "X-On-Behalf-Of": optional(string),
});
export interface RollbackAgentVersionRequest extends InputOf<typeof RollbackAgentVersionRequest> {}

/** Makes an earlier configuration current again, as one more version. */
export const agentVersionsRollbackAgentVersion = endpoint({
  id: "rollbackAgentVersion",
  at: "POST /api/v1/agents/{agent_id}/versions/{version}/rollback",
  request: RollbackAgentVersionRequest,
  answers: answer(200, components.Agent),
  errors: typed([401, 404], errors.ErrorEnvelope),
});
