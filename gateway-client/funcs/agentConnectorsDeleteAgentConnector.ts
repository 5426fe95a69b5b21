/*
 * Declares the DELETE for one connector of an agent; success is a 200 described by
 * AgentConnectorDeleted, so the caller gets a result to read rather than an empty answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The connector is addressed through its agent: both ids are required, and each matches a path
 * placeholder.
 */
export const DeleteAgentConnectorRequest = object({
  id: string,
  connectorId: string,
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteAgentConnectorRequest extends InputOf<typeof DeleteAgentConnectorRequest> {}

/** Removes a connector with its webhook and its stored credentials. */
export const agentConnectorsDeleteAgentConnector = endpoint({
  id: "deleteAgentConnector",
  at: "DELETE /api/v1/agents/{id}/connectors/{connectorId}",
  request: DeleteAgentConnectorRequest,
  answers: answer(200, components.AgentConnectorDeleted),
  errors: typed([401, 403, 404, 502], errors.ErrorEnvelope),
});
