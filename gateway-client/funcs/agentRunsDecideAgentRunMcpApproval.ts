/*
 * Declares the POST that records a decision on a tool call within a run; the decision is itself
 * created as a resource, hence a 201 described by AgentRunMcpApproval.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * agent_id and run_id match the path placeholders, while the decision travels in the inner field,
 * whose schema comes from components despite the shared name.
 */
export const DecideAgentRunMcpApprovalRequest = object({
  agent_id: string,
  run_id: string,
  "X-On-Behalf-Of": optional(string),
  DecideAgentRunMcpApprovalRequest: components.DecideAgentRunMcpApprovalRequest,
});
export interface DecideAgentRunMcpApprovalRequest extends InputOf<typeof DecideAgentRunMcpApprovalRequest> {}

/** Approves or refuses a tool call that a run waits with. */
export const agentRunsDecideAgentRunMcpApproval = endpoint({
  id: "decideAgentRunMcpApproval",
  at: "POST /api/v1/agents/{agent_id}/runs/{run_id}/mcp-approvals",
  request: DecideAgentRunMcpApprovalRequest,
  answers: answer(201, components.AgentRunMcpApproval),
  errors: typed([400, 401, 404, 409, 502], errors.ErrorEnvelope),
});
