/*
 * Declares the POST that starts a run for an agent; 201 is described by AgentRun, the same schema
 * that reading a run uses.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The agent's id is spelled agent_id to match the path placeholder, while the connector endpoints
 * use id for theirs.
 */
export const CreateAgentRunRequest = object({
  agent_id: string,
  "X-On-Behalf-Of": optional(string),
  CreateAgentRunRequest: components.CreateAgentRunRequest,
});
export interface CreateAgentRunRequest extends InputOf<typeof CreateAgentRunRequest> {}

/** Queues a background run of the saved agent. */
export const agentRunsCreateAgentRun = endpoint({
  id: "createAgentRun",
  at: "POST /api/v1/agents/{agent_id}/runs",
  request: CreateAgentRunRequest,
  answers: answer(201, components.AgentRun),
  errors: typed([400, 401, 404, 502], errors.ErrorEnvelope),
});
