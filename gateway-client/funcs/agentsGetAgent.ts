/*
 * Declares the GET that reads one agent by its id, answered with the Agent schema that creating
 * and updating use too.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The field must stay spelled as the path's {agent_id} placeholder.
 */
export const GetAgentRequest = object({
  agent_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetAgentRequest extends InputOf<typeof GetAgentRequest> {}

/** One agent. */
export const agentsGetAgent = endpoint({
  id: "getAgent",
  at: "GET /api/v1/agents/{agent_id}",
  request: GetAgentRequest,
  answers: answer(200, components.Agent),
  errors: typed([401, 404], errors.ErrorEnvelope),
});
