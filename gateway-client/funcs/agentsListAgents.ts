/*
 * Declares the GET that lists agents, with a size and a sort order as options and AgentList as the
 * answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";
import { SortOrder } from "../models/operations/sorting.ts";

/**
 * No field is required of the caller: an empty request becomes limit 20 and order "desc", with no
 * on-behalf-of header.
 */
export const ListAgentsRequest = object({
  "X-On-Behalf-Of": optional(string),
  limit: withDefault(integer, 20),
  order: withDefault(SortOrder, "desc"),
});
export interface ListAgentsRequest extends InputOf<typeof ListAgentsRequest> {}

/** One page of the saved agents. */
export const agentsListAgents = endpoint({
  id: "listAgents",
  at: "GET /api/v1/agents",
  request: ListAgentsRequest,
  answers: answer(200, components.AgentList),
  errors: typed([401], errors.ErrorEnvelope),
});
