/*
 * Declares the GET that reads one numbered version of an agent's configuration, answered by
 * AgentVersion.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The version is an integer although it stands in the path: version 3 of agent "a1" is addressed
 * as /api/v1/agents/a1/versions/3.
 */
export const GetAgentVersionRequest = object({
  agent_id: string,
  version: integer,
  "X-On-Behalf-Of": optional(string),
});
export interface GetAgentVersionRequest extends InputOf<typeof GetAgentVersionRequest> {}

/** One version of an agent's configuration, by its number. */
export const agentVersionsGetAgentVersion = endpoint({
  id: "getAgentVersion",
  at: "GET /api/v1/agents/{agent_id}/versions/{version}",
  request: GetAgentVersionRequest,
  answers: answer(200, components.AgentVersion),
  errors: typed([401, 404], errors.ErrorEnvelope),
});
