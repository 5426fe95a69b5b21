/*
 * Declares the POST that activates an existing connector: the request schema is handed to the
 * endpoint, status 200 is described by AgentConnector, and six error statuses share ErrorEnvelope.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * Both id and connectorId match placeholders in the path, so renaming one here means renaming it
 * there too.
 */
export const ActivateAgentConnectorRequest = object({
  id: string,
  connectorId: string,
  "X-On-Behalf-Of": optional(string),
});
export interface ActivateAgentConnectorRequest extends InputOf<typeof ActivateAgentConnectorRequest> {}

/** Checks a connector's credential and registers its webhook again, for one left in an error state. */
export const agentConnectorsActivateAgentConnector = endpoint({
  id: "activateAgentConnector",
  at: "POST /api/v1/agents/{id}/connectors/{connectorId}/activate",
  request: ActivateAgentConnectorRequest,
  answers: answer(200, components.AgentConnector),
  errors: typed([401, 403, 404, 409, 502, 503], errors.ErrorEnvelope),
});
