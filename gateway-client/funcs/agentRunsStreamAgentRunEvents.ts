/*
 * Declares the GET for a run's events, which are delivered as text instead of being parsed by a
 * component schema as the other run endpoints' answers are.
 */
import { text } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";

/**
 * Nothing here selects a starting event; the request names just the run and its agent.
 */
export const StreamAgentRunEventsRequest = object({
  agent_id: string,
  run_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface StreamAgentRunEventsRequest extends InputOf<typeof StreamAgentRunEventsRequest> {}

/** The events of the model response behind a run, as one text. */
export const agentRunsStreamAgentRunEvents = endpoint({
  id: "streamAgentRunEvents",
  at: "GET /api/v1/agents/{agent_id}/runs/{run_id}/events",
  request: StreamAgentRunEventsRequest,
  accept: "text/event-stream",
  answers: text("text/event-stream"),
  errors: typed([401, 404, 409, 502], errors.ErrorEnvelope),
});
