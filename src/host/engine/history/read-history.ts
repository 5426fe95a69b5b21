import { asArray, asRecord, asString, type JsonRecord } from "../../../shared/text/json-values.ts";
import { RpcError } from "../../harness/child/pending-commands.ts";
import { unlessAborted } from "../../waiting/unless-aborted.ts";
import {
  MAX_TIMELINE_BYTES,
  MAX_TIMELINE_PAGES,
  MAX_TIMELINE_RECORDS,
  TIMELINE_PAGE_SIZE,
} from "../limits.ts";
import { busyHistory, excessiveTimeline, omittedOutput } from "../messages.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";

interface HistoryBounds {
  maxBytes?: number;
  maxRecords?: number;
  maxPages?: number;
  signal?: AbortSignal;
  /** Called before and after each page; stops the read by throwing. */
  guard?(): void;
  /**
   * Called once when a limit is reached; if absent, the read fails instead. Before that, the outputs of the oldest
   * tools are dropped to make room for messages.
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
  let bytes = 0;
  let shortened = 0;
  const makeRoomFor = (size: number) => {
    for (; bytes + size > maxBytes && shortened < records.length && !bounds.onTruncated; shortened++) {
      const record = records[shortened];
      const short = withoutOutput(record);
      bytes += (recordSize(short, maxBytes) ?? 0) - (recordSize(record, maxBytes) ?? 0);
      records[shortened] = short;
    }
    return bytes + size <= maxBytes;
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
      if (size === null && !bounds.onTruncated) {
        record = withoutOutput(message);
        size = recordSize(record, maxBytes);
      }
      if (size === null || records.length >= maxRecords || !makeRoomFor(size)) return truncated(records);
      records.push(record);
      bytes += size;
    }
    cursor = asString(answer.nextCursor);
    if (cursor === null) return records;
  }
  return truncated(records);
}

/** The record without its output, if it is a tool's result. */
function withoutOutput(record: unknown): unknown {
  const result = asRecord(record);
  if (result?.role !== "toolResult") return record;
  const { details: _, ...kept } = result;
  return { ...kept, content: [{ type: "text", text: omittedOutput() }] };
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

function recordSize(record: unknown, maximum: number): number | null {
  try {
    const text = JSON.stringify(record);
    const size = text === undefined ? Number.POSITIVE_INFINITY : Buffer.byteLength(text);
    return size > maximum ? null : size;
  } catch {
    return null;
  }
}
