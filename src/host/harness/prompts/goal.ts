import { parseSessionGoal, type SessionGoal } from "../../sessions/session-goal.ts";
import { canonicalJson, envelopeRecord } from "./canonical-json.ts";

const GOAL_PROMPT_PREFIX = "VORQ_CODE_GOAL_V1\n";

/** What the agent gets for `request` while the session has an active goal; the request itself without one. */
export function goalPrompt(goal: SessionGoal | undefined, request: string): string {
  const active = parseSessionGoal(goal);
  return active?.status === "active" ? encodeEnvelope(active, request) : request;
}

/** The request inside a goal envelope. Any text that `goalPrompt` would not write just so stays as it is. */
export function unwrapGoalPrompt(text: string): string {
  const envelope = envelopeRecord(text, GOAL_PROMPT_PREFIX, ["goal", "request", "version"]);
  const goal = parseSessionGoal(envelope?.goal);
  const request = envelope?.request;
  if (goal?.status !== "active" || typeof request !== "string") return text;
  return encodeEnvelope(goal, request) === text ? request : text;
}

function encodeEnvelope({ version, status, objective, verification }: SessionGoal, request: string): string {
  // How the last check went is the host's own knowledge.
  const check = verification && { verification: { command: verification.command } };
  const goal = { version, status, objective, ...check };
  return GOAL_PROMPT_PREFIX + canonicalJson({ version: 1, goal, request });
}
