/*
 * Declares the POST that wakes a run with more input, pairing a payload with a 200 AgentRunWake
 * answer; 409 is among the typed errors.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The answer isn't an AgentRun, so a caller who needs the run's full record reads it through
 * agentRunsGetAgentRun.
 */
export const WakeAgentRunRequest = object({
  agent_id: string,
  run_id: string,
  "X-On-Behalf-Of": optional(string),
  WakeAgentRunRequest: components.WakeAgentRunRequest,
});
export interface WakeAgentRunRequest extends InputOf<typeof WakeAgentRunRequest> {}

/** Hands further input to a run that waits in a short sleep. */
export const agentRunsWakeAgentRun = endpoint({
  id: "wakeAgentRun",
  at: "POST /api/v1/agents/{agent_id}/runs/{run_id}/wake",
  request: WakeAgentRunRequest,
  answers: answer(200, components.AgentRunWake),
  errors: typed([400, 401, 404, 409, 502], errors.ErrorEnvelope),
});
