/*
 * Declares the GET that reads one run of an agent, linking its two ids to an AgentRun answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * A run is addressed beneath its agent, so run_id alone doesn't satisfy this schema; agent_id is
 * required as well.
 */
export const GetAgentRunRequest = object({
  agent_id: string,
  run_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetAgentRunRequest extends InputOf<typeof GetAgentRunRequest> {}

/** One run. */
export const agentRunsGetAgentRun = endpoint({
  id: "getAgentRun",
  at: "GET /api/v1/agents/{agent_id}/runs/{run_id}",
  request: GetAgentRunRequest,
  answers: answer(200, components.AgentRun),
  errors: typed([401, 404], errors.ErrorEnvelope),
});
