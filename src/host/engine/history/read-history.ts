import { asArray, asString, type JsonRecord } from "../../../shared/text/json-values.ts";
import { boundedUtf8Size } from "../../../shared/text/utf8-size.ts";
import { RpcError } from "../../harness/child/child-channel.ts";
import {
  MAX_TIMELINE_BYTES,
  MAX_TIMELINE_PAGES,
  MAX_TIMELINE_RECORDS,
  TIMELINE_PAGE_SIZE,
} from "../limits.ts";
import { busyHistory, excessiveTimeline } from "../messages.ts";
import type { LiveSession } from "../state/live-session.ts";

export interface HistoryBounds {
  maxBytes?: number;
  maxRecords?: number;
  maxPages?: number;
  signal?: AbortSignal;
  /** Runs before and after each page; throws to stop the read. */
  guard?(): void;
  /** Called once when a bound is reached; without it that is a failure. */
  onTruncated?(): void;
}

/** The records of the session's conversation, oldest first, as the harness keeps them. */
export async function readHistory(session: LiveSession, bounds: HistoryBounds = {}): Promise<unknown[]> {
  try {
    return await readPages(session, bounds);
  } catch (error) {
    // The history changed between two pages. One more pass, so that two states of it are never mixed.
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
  let cursor: string | null = null;
  for (let page = 0; page < maxPages; page++) {
    check();
    const answer = await requestPage(session, cursor, signal);
    check();
    const messages = asArray(answer.messages) ?? [];
    if (messages.length > TIMELINE_PAGE_SIZE) throw new Error(excessiveTimeline());
    for (const message of messages) {
      const size = recordSize(message, maxBytes - bytes);
      if (size === null || records.length >= maxRecords) return truncated(records);
      records.push(message);
      bytes += size;
    }
    cursor = asString(answer.nextCursor);
    if (cursor === null) return records;
  }
  return truncated(records);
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
    return await (signal ? abortable(page, signal) : page);
  } catch (error) {
    if (!(error instanceof RpcError) || error.code !== "session_busy") throw error;
    throw new RpcError(busyHistory(), error.code);
  }
}

/** Gives up waiting when the signal aborts; what was waited for goes on. */
export function abortable<Value>(work: Promise<Value>, signal: AbortSignal): Promise<Value> {
  return new Promise((resolve, reject) => {
    if (signal.aborted) reject(signal.reason);
    const stop = () => reject(signal.reason);
    signal.addEventListener("abort", stop, { once: true });
    work.then(resolve, reject).finally(() => signal.removeEventListener("abort", stop));
  });
}

function recordSize(record: unknown, maximum: number): number | null {
  try {
    const text = JSON.stringify(record);
    return text === undefined ? null : boundedUtf8Size(text, maximum);
  } catch {
    return null;
  }
}
