import { RESERVED_SESSION_IDS } from "../text/session-text.ts";
import { boundedUtf8Size } from "../text/utf8-size.ts";

export const MAX_SESSION_CONTEXT_ID_BYTES = 256;
/** The beginning of the host's instructions on how to follow links to earlier sessions. */
export const REFERENCE_REMINDER_START = "\n\n<referenced_task_context>\n";

/** A link to an earlier session in a prompt: `[#title](#session:id)`. */
interface SessionReferenceRange {
  start: number;
  end: number;
  sessionId: string;
  title: string;
}

/** The sessions that a text links to, without repetitions. */
export function parseSessionReferences(text: string): string[] {
  return [...new Set(sessionReferenceRanges(text).map((range) => range.sessionId))];
}

/** The text for a person, with each link as "#title". */
export function nameSessionReferences(text: string): string {
  let named = "";
  let end = 0;
  for (const range of sessionReferenceRanges(text)) {
    named += `${text.slice(end, range.start)}#${range.title}`;
    end = range.end;
  }
  return named + text.slice(end);
}

export function sessionReferenceRanges(text: string): SessionReferenceRange[] {
  if (!text.includes(TARGET)) return [];
  const code = codeRanges(text);
  const found: SessionReferenceRange[] = [];
  for (const match of links(text)) {
    const [link, title = "", encodedId = ""] = match;
    const start = match.index;
    const sessionId = decodedId(encodedId);
    const isCode = code.some((range) => range.start <= start && start < range.end);
    if (sessionId === undefined || isCode || escapedAt(text, start)) continue;
    found.push({ start, end: start + link.length, sessionId, title: title.replace(/\\(.)/gu, "$1") });
  }
  return found;
}

const TARGET = "](#session:";
const REFERENCE = /\[#((?:\\[^\r\n]|[^\]\\\r\n])+)\]\(#session:([^()\s]+)\)/y;

/**
 * Searches for links from their target backwards: a plain expression would scan a text like "[#[#[#" again from every
 * bracket.
 */
function* links(text: string): Generator<RegExpExecArray> {
  for (let target = text.indexOf(TARGET); target >= 0; target = text.indexOf(TARGET, target + 1)) {
    if (escapedAt(text, target)) continue;
    let from = target;
    while (from > 0 && !endsTitle(text, from - 1)) from--;
    const start = text.indexOf("[#", from);
    if (start < 0 || start > target) continue;
    REFERENCE.lastIndex = start;
    const match = REFERENCE.exec(text);
    if (match) yield match;
  }
}

function endsTitle(text: string, index: number): boolean {
  const character = text[index];
  return character === "\n" || character === "\r" || (character === "]" && !escapedAt(text, index));
}

function decodedId(encoded: string): string | undefined {
  try {
    const id = decodeURIComponent(encoded);
    return isSessionReferenceId(id) ? id : undefined;
  } catch {
    return undefined;
  }
}

export function isSessionReferenceId(value: string): boolean {
  return (
    value !== "" &&
    value === value.trim() &&
    !RESERVED_SESSION_IDS.includes(value) &&
    !UNSAFE_IN_ID.test(value) &&
    boundedUtf8Size(value, MAX_SESSION_CONTEXT_ID_BYTES) !== null
  );
}

// Control characters, marks that change a text's direction, and halves of characters.
const UNSAFE_IN_ID =
  /[\u0000-\u001f\u007f-\u009f\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]|\p{Surrogate}/u;

/** The ranges of a text that are code: fenced blocks and spans between backticks. */
function codeRanges(text: string): { start: number; end: number }[] {
  const ranges = [];
  const opener = /(?<=^|\n)[ \t]*(`{3,}|~{3,})[^\n]*\n|`+/g;
  for (let match = opener.exec(text); match; match = opener.exec(text)) {
    const [opening, fence] = match;
    const start = match.index;
    const end = fence ? endOfFence(text, fence, opener.lastIndex) : endOfSpan(text, start, opening.length);
    if (end === undefined) continue;
    ranges.push({ start, end });
    opener.lastIndex = end;
  }
  return ranges;
}

/** The pattern needs the line feed before the closing fence, so a fence on the very next line does not match. */
function endOfFence(text: string, fence: string, from: number): number {
  const closing = new RegExp(`\\n[ \\t]*${fence[0]}{${fence.length},}[ \\t]*(?:\\n|$)`, "g");
  closing.lastIndex = from;
  return closing.test(text) ? closing.lastIndex : text.length;
}

function endOfSpan(text: string, start: number, length: number): number | undefined {
  if (escapedAt(text, start)) return undefined;
  const closing = text.slice(start, start + length);
  let at = text.indexOf(closing, start + length);
  while (at >= 0 && escapedAt(text, at)) at = text.indexOf(closing, at + length);
  return at < 0 ? undefined : at + length;
}

/** Whether the character is escaped: an odd number of backslashes is before it. */
function escapedAt(text: string, index: number): boolean {
  let first = index;
  while (text[first - 1] === "\\") first--;
  return (index - first) % 2 === 1;
}
