import { type BigIntStats, lstatSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { EXECUTION_TRACE_LIMITS } from "../../shared/traces/execution-trace.ts";
import { isPlainFile } from "./trace-directory.ts";

export const MAX_TRACES = 200;
/** Limit for the configuration, and for one summary. */
export const MAX_METADATA_BYTES = 8192;
const RETENTION_MS = EXECUTION_TRACE_LIMITS.retentionDays * 24 * 60 * 60 * 1000;
const TRACE_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i;
const LEFT_BEHIND = /\.[0-9a-f-]{36}\.tmp$/i;

export const isTraceId = (value: unknown): value is string =>
  typeof value === "string" && TRACE_ID.test(value);
export const eventLogFile = (directory: string, id: string) => join(directory, `${id}.jsonl`);
export const summaryFile = (directory: string, id: string) => join(directory, `${id}.json`);

interface TraceEntry {
  id: string;
  /** Event log and summary together. */
  bytes: number;
  /** When the event log was last written. */
  time: number;
}

/** The stored traces, least recently written first. */
export function entries(directory: string): TraceEntry[] {
  const found: TraceEntry[] = [];
  for (const name of readdirSync(directory)) {
    const id = name.endsWith(".jsonl") ? name.slice(0, -".jsonl".length) : "";
    const log = isTraceId(id) ? statusOf(join(directory, name)) : undefined;
    if (!log || !isPlainFile(log)) continue;
    const summary = statusOf(summaryFile(directory, id));
    found.push({ id, bytes: Number(log.size + (summary?.size ?? 0n)), time: Number(log.mtimeMs) });
  }
  return found.sort((one, other) => one.time - other.time || (one.id < other.id ? -1 : 1));
}

/**
 * Removes old traces, then the oldest ones until number and size are within the limits. Call it under the lock.
 * Throws when there is no room for `reserve` more bytes.
 */
export function prune(directory: string, reserve = 0, preservedId?: string): void {
  removeRemains(directory);
  const stored = entries(directory);
  let total = stored.reduce((sum, entry) => sum + entry.bytes, reserve);
  let count = stored.length;
  const cutoff = Date.now() - RETENTION_MS;
  for (const { id, bytes, time } of stored) {
    const fits = total <= EXECUTION_TRACE_LIMITS.totalBytes && count <= MAX_TRACES;
    if (id === preservedId || (time >= cutoff && fits)) continue;
    rmSync(eventLogFile(directory, id), { force: true });
    rmSync(summaryFile(directory, id), { force: true });
    total -= bytes;
    count -= 1;
  }
  if (total > EXECUTION_TRACE_LIMITS.totalBytes) throw new Error("Execution trace quota reached");
}

/** Removes what a crash has left: incomplete files, and summaries without events. */
function removeRemains(directory: string): void {
  const names = new Set(readdirSync(directory));
  for (const name of names) {
    const id = name.endsWith(".json") ? name.slice(0, -".json".length) : "";
    const isOrphan = isTraceId(id) && !names.has(`${id}.jsonl`);
    if (isOrphan || LEFT_BEHIND.test(name)) rmSync(join(directory, name), { force: true });
  }
}

function statusOf(path: string): BigIntStats | undefined {
  return lstatSync(path, { bigint: true, throwIfNoEntry: false });
}
