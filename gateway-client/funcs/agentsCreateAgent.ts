/*
 * Declares the POST that creates an agent from a payload and answers 201 with the Agent schema.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * No id is asked for, since the path has no placeholder; the inner CreateAgentRequest refers to
 * the components schema, not to this constant.
 */
export const CreateAgentRequest = object({
  "X-On-Behalf-Of": optional(string),
  CreateAgentRequest: components.CreateAgentRequest,
});
export interface CreateAgentRequest extends InputOf<typeof CreateAgentRequest> {}

/** Stores a new agent. */
export const agentsCreateAgent = endpoint({
  id: "createAgent",
  at: "POST /api/v1/agents",
  request: CreateAgentRequest,
  answers: answer(201, components.Agent),
  errors: typed([400, 401], errors.ErrorEnvelope),
});
