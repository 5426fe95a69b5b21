import { asArray } from "../text/json-values.ts";
import { THOUGHT_LEVELS, type ThoughtLevel } from "./model-choice.ts";

/** The named levels in their fixed order, or null when the value is no list of levels. */
export function parseModelThoughtLevels(value: unknown): ThoughtLevel[] | null {
  const named = asArray(value);
  return named?.every(isThoughtLevel) ? THOUGHT_LEVELS.filter((level) => named.includes(level)) : null;
}

export const isThoughtLevel = (value: unknown): value is ThoughtLevel =>
  (THOUGHT_LEVELS as readonly unknown[]).includes(value);
