/*
 * Declares the GET that lists an agent's runs, passing a size and a sort order along with the
 * agent's id and answering with AgentRunList.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";
import { SortOrder } from "../models/operations/sorting.ts";

/**
 * Leaving out both options gives limit 20 and order "desc"; passing limit 5 alone still leaves
 * order at "desc".
 */
export const ListAgentRunsRequest = object({
  agent_id: string,
  limit: withDefault(integer, 20),
  order: withDefault(SortOrder, "desc"),
  "X-On-Behalf-Of": optional(string),
});
export interface ListAgentRunsRequest extends InputOf<typeof ListAgentRunsRequest> {}

/** One page of an agent's runs. */
export const agentRunsListAgentRuns = endpoint({
  id: "listAgentRuns",
  at: "GET /api/v1/agents/{agent_id}/runs",
  request: ListAgentRunsRequest,
  answers: answer(200, components.AgentRunList),
  errors: typed([401, 404], errors.ErrorEnvelope),
});
