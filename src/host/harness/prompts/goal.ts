import { parseSessionGoal, type SessionGoal } from "../../sessions/session-goal.ts";
import { canonicalJson, envelopeRecord } from "./canonical-json.ts";

const GOAL_PROMPT_PREFIX = "VORQ_CODE_GOAL_V1\n";

/** The prompt for the agent when the session has an active goal; otherwise the request itself. */
export function goalPrompt(goal: SessionGoal | undefined, request: string): string {
  const active = parseSessionGoal(goal);
  return active?.status === "active" ? encodeEnvelope(active, request) : request;
}

/**
 * The request inside a goal envelope. A text that `goalPrompt` would not have written exactly like this stays as it
 * is.
 */
export function unwrapGoalPrompt(text: string): string {
  const envelope = envelopeRecord(text, GOAL_PROMPT_PREFIX, ["goal", "request", "version"]);
  const goal = parseSessionGoal(envelope?.goal);
  const request = envelope?.request;
  if (goal?.status !== "active" || typeof request !== "string") return text;
  return encodeEnvelope(goal, request) === text ? request : text;
}

function encodeEnvelope({ version, status, objective, verification }: SessionGoal, request: string): string {
  // The agent is not told how the last check went.
  const check = verification && { verification: { command: verification.command } };
  const goal = { version, status, objective, ...check };
  return GOAL_PROMPT_PREFIX + canonicalJson({ version: 1, goal, request });
}
