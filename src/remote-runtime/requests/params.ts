/*
 * Turns untyped request parameters into typed values, or throws an error that names the bad one.
 * The optional forms let only undefined through and leave the rest to the required ones, so null
 * is refused too.
 */
import type { PermissionReply, QuestionAnswers } from "../../shared/interactions/interaction-requests.ts";
import { PERMISSION_MODES, type PermissionMode } from "../../shared/settings/settings.ts";
import { asArray } from "../../shared/text/json-values.ts";
import type { AgentMode } from "../../shared/timeline/timeline-item.ts";

const MAX_TEXT = 4096;
export const MAX_IDENTITY = 1024;
export const MAX_PROMPT = 4 * 1024 * 1024;
const MAX_ANSWERS = 100;
const MAX_ANSWER = 65_536;

/** The unchanged text; throws when it is empty or too long. */
export function requiredText(value: unknown, name: string, limit = MAX_TEXT): string {
  // Trimming serves the test only: " a " comes back with its spaces, while "   " is refused.
  const isSound =
    typeof value === "string" && value.trim() !== "" && value.length <= limit && !value.includes("\0");
  if (isSound) return value;
  throw new Error(`Invalid ${name}.`);
}

export const optionalText = (value: unknown, name: string): string | undefined =>
  value === undefined ? undefined : requiredText(value, name);

export function requiredTurnIndex(value: unknown): number {
  // Nothing is converted: isSafeInteger is false for "3", and Number() only satisfies the type
  // checker. 0 is a valid index.
  if (Number.isSafeInteger(value) && Number(value) >= 0) return Number(value);
  throw new Error("Invalid turn index.");
}

export const optionalTurnIndex = (value: unknown): number | undefined =>
  value === undefined ? undefined : requiredTurnIndex(value);

export function agentMode(value: unknown): AgentMode | undefined {
  if (value === undefined || value === "build" || value === "plan") return value;
  throw new Error("Invalid agent mode.");
}

export function permissionMode(value: unknown): PermissionMode | undefined {
  if (value === undefined) return undefined;
  // Returning the entry found in the list gives the result its type without a cast.
  const mode = PERMISSION_MODES.find((known) => known === value);
  if (mode) return mode;
  throw new Error("Invalid permission mode.");
}

export function questionAnswers(value: unknown): QuestionAnswers {
  const groups = asArray(value);
  const isAnswer = (text: unknown) => typeof text === "string" && text.length <= MAX_ANSWER;
  const isGroup = (group: unknown) => {
    const texts = asArray(group);
    return texts !== null && texts.length <= MAX_ANSWERS && texts.every(isAnswer);
  };
  // The cast rests on the checks above: up to 100 groups, each of up to 100 texts of up to 65,536
  // characters. Empty groups and empty texts pass.
  if (groups && groups.length <= MAX_ANSWERS && groups.every(isGroup)) return groups as QuestionAnswers;
  throw new Error("Invalid question answers.");
}

export function permissionReply(value: unknown): PermissionReply {
  if (value === "once" || value === "session" || value === "reject") return value;
  throw new Error("Invalid permission reply.");
}
