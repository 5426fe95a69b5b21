/*
 * Declares the POST that updates an agent, sending the changes as a payload and answering with the
 * Agent schema.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * agent_id picks the agent in the path; the inner UpdateAgentRequest carries the changes and is
 * described in components.
 */
export const UpdateAgentRequest = object({
  agent_id: string,
  "X-On-Behalf-Of": optional(string),
  UpdateAgentRequest: components.UpdateAgentRequest,
});
export interface UpdateAgentRequest extends InputOf<typeof UpdateAgentRequest> {}

/** Changes an agent's configuration. */
export const agentsUpdateAgent = endpoint({
  id: "updateAgent",
  at: "POST /api/v1/agents/{agent_id}",
  request: UpdateAgentRequest,
  answers: answer(200, components.Agent),
  errors: typed([400, 401, 404], errors.ErrorEnvelope),
});
