import { promptText } from "../../../shared/prompts/prompt-text.ts";
import { REQUESTED_RESULT_START, RESULT_MESSAGE_START } from "../../../shared/prompts/subagent-results.ts";
import type { TranscriptHit, TranscriptRole } from "../../../shared/sessions/session-search.ts";
import { asArray, asRecord, asString, type JsonRecord } from "../../../shared/text/json-values.ts";
import { searchKey, withoutDiacritics } from "../../../shared/text/search-key.ts";
import { typedPrompt } from "../../harness/history/timeline.ts";

/** The message in one line of a conversation file. */
export interface SpokenMessage {
  /** "" when the line has no id. */
  id: string;
  role: TranscriptRole;
  /** Milliseconds since 1970; 0 when unknown. */
  at: number;
  /** For the person's messages only what they typed, without the host's additions for the agent. */
  text: string;
}

/** The part of a text around a match. */
type Snippet = Pick<TranscriptHit, "snippet" | "offset" | "length">;

const SNIPPET_AFTER = 140;
const SNIPPET_BACKOFF = 16;

/** The message in a line, or null; also for damaged lines. */
export function parseLine(line: string): SpokenMessage | null {
  try {
    return spoken(JSON.parse(line));
  } catch {
    return null;
  }
}

/** The message in a parsed line, or null when there is none or it has no text. */
function spoken(line: unknown): SpokenMessage | null {
  const record = asRecord(line);
  const message = asRecord(record?.message);
  if (record?.type !== "message" || !message) return null;
  const role = readRole(message.role);
  const text = readText(message.content);
  if (!role || text.trim() === "") return null;
  // The result of a subagent. The person didn't type it, so it belongs to the turn before.
  if (role === "user" && text.startsWith(RESULT_MESSAGE_START)) return null;
  const id = asString(record.id) ?? asString(message.id) ?? "";
  return {
    id,
    role,
    at: readTime(record.timestamp ?? message.createdAt),
    text: role === "user" ? typedText(text) : text,
  };
}

function typedText(prompt: string): string {
  const [asked = ""] = prompt.split(REQUESTED_RESULT_START, 1);
  return promptText(typedPrompt(asked).text);
}

/** Like `searchKey`, for the searched text, in which "^" and "`" stay. */
export function foldLine(line: string): string {
  const lower = line.toLowerCase();
  return /[^\u0000-\u007f]/.test(lower) ? withoutDiacritics(lower) : lower;
}

export function flatten(text: string): string {
  return text.replace(/\s+/g, " ").trim();
}

/** The text around a match, starting at the beginning of a word. The match's place is that in the folded text. */
export function snippetAround(flat: string, foldedAt: number, foldedLength: number): Snippet {
  const at = beforeFolding(flat, foldedAt);
  const length = beforeFolding(flat, foldedAt + foldedLength) - at;
  let start = at;
  while (start > 0 && at - start < SNIPPET_BACKOFF && !/\s/.test(flat.charAt(start - 1))) start--;
  const end = Math.min(at + length + SNIPPET_AFTER, flat.length);
  const cut = flat.slice(start, end);
  const indent = cut.length - cut.trimStart().length;
  const [before, after] = [start > 0 ? "…" : "", end < flat.length ? "…" : ""];
  return { snippet: before + cut.trim() + after, offset: before.length + at - start - indent, length };
}

/** The place in a text of a place in its folded form, in which accents written as characters of their own are gone. */
function beforeFolding(text: string, foldedAt: number): number {
  if (!/[^\u0000-\u007f]/.test(text.toLowerCase())) return foldedAt;
  let at = 0;
  let folded = 0;
  for (const character of text) {
    folded += /[^\u0000-\u007f]|[\^`]/.test(character) ? searchKey(character).length : 1;
    if (folded > foldedAt) break;
    at += character.length;
  }
  return at;
}

function readRole(role: unknown): TranscriptRole | null {
  return role === "user" || role === "assistant" || role === "toolResult" ? role : null;
}

function readText(content: unknown): string {
  if (typeof content === "string") return content;
  const parts = (asArray(content) ?? []).map(asRecord).filter((part) => part?.type === "text");
  return parts.flatMap((part: JsonRecord | null) => asString(part?.text) ?? []).join("\n");
}

function readTime(time: unknown): number {
  if (typeof time === "number") return Number.isFinite(time) ? time : 0;
  const parsed = typeof time === "string" && time !== "" ? Date.parse(time) : 0;
  return Number.isNaN(parsed) ? 0 : parsed;
}
