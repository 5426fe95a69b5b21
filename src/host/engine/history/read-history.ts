import { cutText } from "../../../shared/text/cut-text.ts";
import { asArray, asRecord, asString, type JsonRecord, str } from "../../../shared/text/json-values.ts";
import { RpcError } from "../../harness/child/pending-commands.ts";
import { sum } from "../../models/token-usage.ts";
import { unlessAborted } from "../../waiting/unless-aborted.ts";
import {
  MAX_TIMELINE_BYTES,
  MAX_TIMELINE_PAGES,
  MAX_TIMELINE_RECORDS,
  TIMELINE_PAGE_SIZE,
} from "../limits.ts";
import { busyHistory, excessiveTimeline, omittedOutput, omittedText } from "../messages.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";

interface HistoryBounds {
  maxBytes?: number;
  maxRecords?: number;
  maxPages?: number;
  signal?: AbortSignal;
  /** Called before and after each page; stops the read by throwing. */
  guard?(): void;
  /**
   * Called once when a limit is reached. If absent, old records are shortened to make room, so that a conversation of
   * any length can be read.
   */
  onTruncated?(): void;
}

/** The records of the session's conversation, oldest first, as the harness keeps them. */
export async function readHistory(session: LiveSession, bounds: HistoryBounds = {}): Promise<unknown[]> {
  try {
    return await readPages(session, bounds);
  } catch (error) {
    // The history changed between two pages: read it once more from the start, so that two states are never mixed.
    if (error instanceof RpcError && error.code === "stale_cursor") return readPages(session, bounds);
    throw error;
  }
}

async function readPages(session: LiveSession, bounds: HistoryBounds): Promise<unknown[]> {
  const { maxBytes = MAX_TIMELINE_BYTES, maxRecords = MAX_TIMELINE_RECORDS, signal, guard } = bounds;
  const { maxPages = MAX_TIMELINE_PAGES } = bounds;
  const check = () => {
    signal?.throwIfAborted();
    guard?.();
  };
  const truncated = (records: unknown[]) => {
    if (!bounds.onTruncated) throw new Error(excessiveTimeline());
    bounds.onTruncated();
    return records;
  };
  const records: unknown[] = [];
  const sizes: number[] = [];
  let bytes = 0;
  // The newest records from here on stay whole if shortening the others makes enough room.
  let recent = 0;
  let recentBytes = 0;
  const forgotten = { input: 0, output: 0 };
  /** Leaves a record out, except for what is counted: requests and tokens. */
  const forget = (record: unknown) => {
    const { role, usage } = asRecord(record) ?? {};
    if (role === "user") return outlineOf(record);
    const { input, cacheRead, cacheWrite, output } = asRecord(usage) ?? {};
    forgotten.input += sum(input, cacheRead, cacheWrite);
    forgotten.output += sum(output);
    return null;
  };
  const steps = [true, false].flatMap((sparesRecent) =>
    [...SHORTENINGS, forget].map((shorten) => ({ shorten, sparesRecent, next: 0 })),
  );
  const makeRoomFor = (size: number) => {
    for (const step of bounds.onTruncated ? [] : steps) {
      const end = step.sparesRecent ? recent : records.length;
      for (; bytes + size > maxBytes && step.next < end; step.next++) {
        const known = records[step.next];
        const short = known === null ? null : step.shorten(known);
        const less = (sizes[step.next] ?? 0) - (recordSize(short, maxBytes) ?? 0);
        records[step.next] = short;
        sizes[step.next] = (sizes[step.next] ?? 0) - less;
        bytes -= less;
        if (step.next >= recent) recentBytes -= less;
      }
    }
    return bytes + size <= maxBytes;
  };
  const add = (record: unknown, size: number) => {
    records.push(record);
    sizes.push(size);
    bytes += size;
    recentBytes += size;
    while (recentBytes > maxBytes * RECENT_SHARE) recentBytes -= sizes[recent++] ?? recentBytes;
  };
  let cursor: string | null = null;
  for (let page = 0; page < maxPages; page++) {
    check();
    const answer = await requestPage(session, cursor, signal);
    check();
    const messages = asArray(answer.messages) ?? [];
    if (messages.length > TIMELINE_PAGE_SIZE) throw new Error(excessiveTimeline());
    for (const message of messages) {
      let record = message;
      let size = recordSize(record, maxBytes);
      for (const shorten of bounds.onTruncated ? [] : [...SHORTENINGS, outlineOf]) {
        if (size !== null) break;
        record = shorten(message);
        size = recordSize(record, maxBytes);
      }
      if (size === null || records.length >= maxRecords || !makeRoomFor(size)) return truncated(records);
      add(record, size);
    }
    cursor = asString(answer.nextCursor);
    if (cursor === null) {
      const isCut = steps.some(({ shorten, next }) => shorten === forget && next > 0);
      return isCut ? withNote(records, forgotten) : records;
    }
  }
  return truncated(records);
}

const RECENT_SHARE = 0.25;
/** How much is kept of a long text. */
const SHORT_TEXT = 500;

/**
 * In this order: first the details go, then long answers. Only then is the beginning of the conversation left out. The
 * person's requests are never cut: they can be edited and sent again.
 */
const SHORTENINGS = [
  (record: unknown) => shortened(record),
  (record: unknown) => shortened(record, SHORT_TEXT),
];

/** What is left of a record without its content. */
function outlineOf(record: unknown): JsonRecord {
  const { role, timestamp, model, usage, toolCallId, isError } = asRecord(record) ?? {};
  return { role, timestamp, model, usage, toolCallId, isError, content: [] };
}

/** The record without outputs, thoughts, images and long arguments; answers are cut at `longestAnswer`. */
function shortened(record: unknown, longestAnswer = Number.POSITIVE_INFINITY): JsonRecord {
  const outline = outlineOf(record);
  const content = asRecord(record)?.content;
  if (outline.role === "toolResult") return { ...outline, content: [textPart(omittedOutput())] };
  const longest = outline.role === "user" ? Number.POSITIVE_INFINITY : longestAnswer;
  if (typeof content === "string") return { ...outline, content: cut(content, longest) };
  const parts = (asArray(content) ?? []).map((part) => {
    const { type, text, id, name, arguments: args } = asRecord(part) ?? {};
    if (type === "text") return textPart(cut(str(text), longest));
    // The parts' places are a part of their ids.
    if (type !== "toolCall") return {};
    const short = Object.entries(asRecord(args) ?? {}).flatMap(([key, value]) => {
      if (typeof value === "string") return [[key, cut(value, SHORT_TEXT)]];
      return recordSize(value, SHORT_TEXT) === null ? [] : [[key, value]];
    });
    return { type, id, name, arguments: Object.fromEntries(short) };
  });
  return { ...outline, content: parts };
}

const textPart = (text: string) => ({ type: "text", text });

const cut = (text: string, longest: number) =>
  text.length <= longest ? text : `${cutText(text, longest)}\n${omittedText()}`;

/**
 * Says that the beginning of the conversation is missing, in place of its first answer, which also gets the tokens of
 * the records that were left out.
 */
function withNote(records: unknown[], forgotten: JsonRecord): unknown[] {
  const first = records.findIndex((record) => record === null || asRecord(record)?.role === "assistant");
  const outline =
    records[first] === null ? { role: "assistant", usage: forgotten } : outlineOf(records[first]);
  if (first >= 0) records[first] = { ...outline, content: [textPart(omittedText())] };
  return records;
}

async function requestPage(
  session: LiveSession,
  cursor: string | null,
  signal: AbortSignal | undefined,
): Promise<JsonRecord> {
  const page = session.child.request("get_messages_page", {
    limit: TIMELINE_PAGE_SIZE,
    ...(cursor !== null && { cursor }),
  });
  try {
    return await unlessAborted(page, signal);
  } catch (error) {
    if (!(error instanceof RpcError) || error.code !== "session_busy") throw error;
    throw new RpcError(busyHistory(), error.code);
  }
}

/** The size of the record's text, or null when it is above the maximum or can't be told. */
function recordSize(record: unknown, maximum: number): number | null {
  try {
    const size = textSize(record);
    return size > maximum ? null : size;
  } catch {
    return null;
  }
}

/** Without the characters that JSON adds within texts: making that text takes as long as all else of a read. */
function textSize(value: unknown): number {
  if (typeof value === "string") return Buffer.byteLength(value) + 2;
  if (typeof value !== "object" || value === null) return String(value).length;
  let size = 2;
  for (const [key, part] of Object.entries(value)) size += key.length + textSize(part) + 4;
  return size;
}
