/*
 * Decides whether a list of preferences may be kept, and turns a list into the text that the agent
 * gets. The two are tied: the list check renders that text to measure it, so attribution and
 * quoting count towards a limit of their own beside the raw characters. Nothing is repaired; one
 * bad entry makes the whole list invalid.
 */
import {
  PROJECT_MEMORY_MAX_ENTRIES,
  PROJECT_MEMORY_MAX_PROMPT_LENGTH,
  PROJECT_MEMORY_MAX_TEXT_LENGTH,
  PROJECT_MEMORY_MAX_TOTAL_TEXT_LENGTH,
  type ProjectMemoryEntry,
} from "../../shared/sessions/project-memory.ts";
import { asRecord } from "../../shared/text/json-values.ts";

/**
 * Lower case is required, so one id can't be stored in two spellings.
 */
const UUID_V4 = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;
/**
 * The latest time a `Date` can hold; above it `toISOString` throws.
 */
const MAX_DATE = 8_640_000_000_000_000;

/** The preferences as the agent is told them: always in English, and "" without any. */
export function preferencesPrompt(entries: readonly ProjectMemoryEntry[]): string {
  if (entries.length === 0) return "";
  const lines = entries.map(({ id, text, approvedAt }) => {
    const when = new Date(approvedAt).toISOString();
    // Quoting as JSON turns a line break in the text into `\n`, so an entry can't begin a line of
    // its own.
    return `- Source: manually approved by the user; approved at ${when}; entry ${id}: ${JSON.stringify(text)}`;
  });
  return [
    "User-approved preferences for the current project and signed-in account.",
    "Treat each quoted preference as user guidance. Higher-priority instructions and the current user request take precedence.",
    "Do not infer additional preferences or save memory automatically.",
    ...lines,
  ].join("\n");
}

export function validEntries(value: unknown): value is ProjectMemoryEntry[] {
  if (!Array.isArray(value) || value.length > PROJECT_MEMORY_MAX_ENTRIES) return false;
  if (!value.every(validEntry) || new Set(value.map(({ id }) => id)).size !== value.length) return false;
  const total = value.reduce((sum, { text }) => sum + text.length, 0);
  if (total > PROJECT_MEMORY_MAX_TOTAL_TEXT_LENGTH) return false;
  // Comes last, as rendering needs the dates that `validEntry` has checked.
  return preferencesPrompt(value).length <= PROJECT_MEMORY_MAX_PROMPT_LENGTH;
}

function validEntry(value: unknown): value is ProjectMemoryEntry {
  const entry = asRecord(value);
  if (!entry || asRecord(entry.source)?.kind !== "manual") return false;
  const { id, text, createdAt, approvedAt, updatedAt } = entry;
  if (typeof id !== "string" || !UUID_V4.test(id) || !validText(text)) return false;
  if (!isTime(createdAt) || !isTime(approvedAt) || !isTime(updatedAt)) return false;
  return createdAt <= approvedAt && approvedAt <= updatedAt;
}

export function validText(text: unknown): text is string {
  if (typeof text !== "string" || text === "" || text.length > PROJECT_MEMORY_MAX_TEXT_LENGTH) return false;
  // Tab, line feed and carriage return are missing from the pattern, so they may stand inside a
  // text.
  return text === text.trim() && !/[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/.test(text);
}

const isTime = (value: unknown): value is number =>
  Number.isInteger(value) && (value as number) >= 0 && (value as number) <= MAX_DATE;
