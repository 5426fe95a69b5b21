import { asRecord, type JsonRecord, parseJson } from "../../shared/text/json-values.ts";
import {
  EXECUTION_TRACE_LIMITS,
  type ExecutionTraceEvent,
  type ExecutionTraceSummary,
} from "../../shared/traces/execution-trace.ts";
import { storeRoot } from "../state/state-directory.ts";
import { executionTraceAccess, type TraceAccess, traceSessions } from "./access.ts";
import { locked } from "./directory-lock.ts";
import {
  entries,
  eventLogFile,
  isTraceId,
  MAX_METADATA_BYTES,
  MAX_TRACES,
  prune,
  summaryFile,
} from "./retention.ts";
import { readBounded, regularFile, traceDirectory } from "./trace-directory.ts";
import { identifier, parseEvent, parseSummary } from "./trace-records.ts";

const DEFAULT_LIMIT = 50;
export const MAX_LIMIT = 100;

export interface TracePage {
  offset?: number;
  limit?: number;
}

const defaultAccess = (root: () => string) => executionTraceAccess(() => null, traceSessions(root));

/** The traces that the reader may see, newest first. */
export function listExecutionTraces(
  request: TracePage & { sessionId?: string } = {},
  root = storeRoot,
  canRead: TraceAccess = defaultAccess(root),
): { items: ExecutionTraceSummary[]; nextOffset?: number } {
  const page = pagination(request);
  const { sessionId } = request;
  if (sessionId !== undefined && identifier(sessionId) === undefined) {
    throw new Error("Invalid execution trace session ID");
  }
  const directory = traceDirectory(root);
  return locked(directory, () => {
    prune(directory);
    const summaries = entries(directory)
      .reverse()
      .slice(0, MAX_TRACES)
      .map(({ id }) => summaryOrNull(directory, id))
      .filter((summary) => summary !== null)
      .filter((summary) => (sessionId === undefined || summary.sessionId === sessionId) && canRead(summary));
    const { records, ...next } = takePage(summaries, page);
    return { items: records, ...next };
  });
}

export function readExecutionTrace(
  request: TracePage & { traceId: string },
  root = storeRoot,
  canRead: TraceAccess = defaultAccess(root),
): { events: ExecutionTraceEvent[]; nextOffset?: number } {
  const { traceId } = request;
  if (!isTraceId(traceId)) throw new Error("Invalid execution trace ID");
  const page = pagination(request);
  const directory = traceDirectory(root);
  return locked(directory, () => {
    prune(directory);
    const summary = summaryOrNull(directory, traceId);
    if (!summary || !canRead(summary)) throw new Error("Execution trace is unavailable");
    const { records, ...next } = takePage(eventsOf(directory, summary), page);
    const events = records.map((record) => parseEvent(record, traceId)).filter((event) => event !== null);
    return { events, ...next };
  });
}

/** The events that were read last, kept while memory allows: who opens a trace asks for them a hundred at a time. */
let lastRead: { key: string; events: WeakRef<JsonRecord[]> } | undefined;

/** The lines that are events of this turn. Their content is not checked here, but when a page shows them. */
function eventsOf(directory: string, summary: ExecutionTraceSummary): JsonRecord[] {
  const ids = ["sessionId", "turnId", "parentSessionId", "parentTurnId"] as const;
  const file = eventLogFile(directory, summary.traceId);
  const { ino, size, mtimeNs } = regularFile(file);
  const key = [file, ino, size, mtimeNs, ...ids.map((id) => summary[id])].join("\n");
  const known = lastRead?.key === key ? lastRead.events.deref() : undefined;
  if (known) return known;
  const events: JsonRecord[] = [];
  for (const line of readBounded(file, EXECUTION_TRACE_LIMITS.fileBytes).split("\n")) {
    if (events.length === EXECUTION_TRACE_LIMITS.eventsPerTrace) break;
    if (line === "" || Buffer.byteLength(line) > EXECUTION_TRACE_LIMITS.eventBytes) continue;
    const record = asRecord(parseJson(line));
    const event = record && parseEvent({ ...record, content: undefined }, summary.traceId);
    if (event && ids.every((id) => event[id] === summary[id])) events.push(record);
  }
  lastRead = { key, events: new WeakRef(events) };
  return events;
}

function summaryOrNull(directory: string, id: string): ExecutionTraceSummary | null {
  try {
    return parseSummary(JSON.parse(readBounded(summaryFile(directory, id), MAX_METADATA_BYTES)), id);
  } catch {
    return null;
  }
}

function pagination({ offset = 0, limit = DEFAULT_LIMIT }: TracePage): Required<TracePage> {
  const isOffset = Number.isInteger(offset) && offset >= 0 && offset <= EXECUTION_TRACE_LIMITS.eventsPerTrace;
  const isLimit = Number.isInteger(limit) && limit >= 1 && limit <= MAX_LIMIT;
  if (!isOffset || !isLimit) throw new Error("Invalid execution trace pagination");
  return { offset, limit };
}

function takePage<Item>(all: readonly Item[], { offset, limit }: Required<TracePage>) {
  const end = offset + limit;
  return { records: all.slice(offset, end), ...(all.length > end ? { nextOffset: end } : {}) };
}
