/*
 * Declares the GET that reads a single connector, joining a request of two ids to the same
 * AgentConnector schema that creating and activating answer with.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

export const GetAgentConnectorRequest = object({
  id: string,
  connectorId: string,
  "X-On-Behalf-Of": optional(string),
});
/**
 * Derived from the schema constant of the same name, so a field changed there changes this type
 * too.
 */
export interface GetAgentConnectorRequest extends InputOf<typeof GetAgentConnectorRequest> {}

/** One connector with its status. */
export const agentConnectorsGetAgentConnector = endpoint({
  id: "getAgentConnector",
  at: "GET /api/v1/agents/{id}/connectors/{connectorId}",
  request: GetAgentConnectorRequest,
  answers: answer(200, components.AgentConnector),
  errors: typed([401, 403, 404], errors.ErrorEnvelope),
});
