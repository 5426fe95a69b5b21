/*
 * Declares the GET that lists an agent's connectors, with a size and a sort order that have
 * defaults, answered by AgentConnectorList.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";
import { SortOrder } from "../models/operations/sorting.ts";

/**
 * Given just an id such as "a1", the defaults make limit 20 and order "desc"; a caller who wants
 * another size or direction passes it explicitly.
 */
export const ListAgentConnectorsRequest = object({
  id: string,
  limit: withDefault(integer, 20),
  order: withDefault(SortOrder, "desc"),
  "X-On-Behalf-Of": optional(string),
});
export interface ListAgentConnectorsRequest extends InputOf<typeof ListAgentConnectorsRequest> {}

/** The connectors of one agent. */
export const agentConnectorsListAgentConnectors = endpoint({
  id: "listAgentConnectors",
  at: "GET /api/v1/agents/{id}/connectors",
  request: ListAgentConnectorsRequest,
  answers: answer(200, components.AgentConnectorList),
  errors: typed([401, 403, 404], errors.ErrorEnvelope),
});
