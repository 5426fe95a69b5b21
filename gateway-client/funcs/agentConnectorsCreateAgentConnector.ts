/*
 * Declares the POST that creates a connector under an agent, tying a request with a payload to a
 * 201 AgentConnector answer and to ErrorEnvelope for the listed failures.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The inner CreateAgentConnectorRequest takes its schema from components, not from this constant,
 * so the shared name causes no recursion.
 */
export const CreateAgentConnectorRequest = object({
  id: string,
  "X-On-Behalf-Of": optional(string),
  CreateAgentConnectorRequest: components.CreateAgentConnectorRequest,
});
export interface CreateAgentConnectorRequest extends InputOf<typeof CreateAgentConnectorRequest> {}

/** Adds a connector for one Telegram bot or one WhatsApp Business number. */
export const agentConnectorsCreateAgentConnector = endpoint({
  id: "createAgentConnector",
  at: "POST /api/v1/agents/{id}/connectors",
  request: CreateAgentConnectorRequest,
  answers: answer(201, components.AgentConnector),
  errors: typed([400, 401, 403, 404, 409, 502, 503], errors.ErrorEnvelope),
});
