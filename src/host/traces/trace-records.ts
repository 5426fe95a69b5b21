import { isAbsolute } from "node:path";
import { cutUtf8 } from "../../shared/text/cut-text.ts";
import { asRecord, type JsonRecord } from "../../shared/text/json-values.ts";
import {
  EXECUTION_TRACE_LIMITS,
  EXECUTION_TRACE_VERSION,
  type ExecutionTraceEvent,
  type ExecutionTraceFlags,
  type ExecutionTraceInput,
  type ExecutionTraceOwner,
  type ExecutionTraceSummary,
  TRACE_AVAILABILITIES,
  TRACE_AVAILABILITY_KEYS,
  TRACE_KINDS,
  TRACE_OUTCOMES,
  TRACE_PHASES,
  TRACE_RETRY_REASONS,
  TRACE_USAGE_KEYS,
} from "../../shared/traces/execution-trace.ts";
import { redactExecutionTraceContent } from "./redaction.ts";

const IDENTIFIER = /^[A-Za-z0-9_.:/@+-]{1,512}$/;
const MAX_TIMESTAMP = 32;
const MAX_WORKSPACE = 4096;
/** Longer contents are dropped without being examined. */
const MAX_CONTENT_BYTES = 4 * EXECUTION_TRACE_LIMITS.bodyBytes;

type SanitizedTraceInput = ExecutionTraceInput & Pick<ExecutionTraceEvent, "contentTruncated">;

/**
 * The parts of an event that may be stored: known fields with valid values, and contents only as far as the flags
 * allow, without credentials and within the budget. Null when the value is not an event.
 */
export function sanitize(
  value: unknown,
  flags: Pick<ExecutionTraceFlags, "capturePrompts" | "captureBodies">,
): SanitizedTraceInput | null {
  const input = asRecord(value);
  const kind = oneOf(TRACE_KINDS, input?.kind);
  const phase = oneOf(TRACE_PHASES, input?.phase);
  if (!input || !kind || !phase) return null;
  const usage = asRecord(input.usage);
  const availability = asRecord(input.availability);
  return {
    kind,
    phase,
    ...present({
      messageAttemptId: identifier(input.messageAttemptId),
      toolCallId: identifier(input.toolCallId),
      model: identifier(input.model),
      name: identifier(input.name),
      durationMs: finite(input.durationMs),
      outcome: oneOf(TRACE_OUTCOMES, input.outcome),
      usage: usage ? valuesOf(usage, TRACE_USAGE_KEYS, finite) : undefined,
      availability: availability
        ? valuesOf(availability, TRACE_AVAILABILITY_KEYS, (seen) => oneOf(TRACE_AVAILABILITIES, seen))
        : undefined,
      retry: readRetry(input.retry),
    }),
    ...readContent(asRecord(input.content), flags),
  };
}

/** An event read from a log. Its contents are checked again, whatever the present flags are. */
export function parseEvent(value: unknown, traceId: string): ExecutionTraceEvent | null {
  const event = asRecord(value);
  const ids = event && readIds(event, traceId);
  const elapsedMs = finite(event?.elapsedMs);
  if (event?.v !== EXECUTION_TRACE_VERSION || !ids || elapsedMs === undefined) return null;
  const sanitized = sanitize(event, { capturePrompts: true, captureBodies: true });
  if (!sanitized || !validTimestamp(event.timestamp)) return null;
  return {
    ...sanitized,
    v: EXECUTION_TRACE_VERSION,
    ...ids,
    timestamp: event.timestamp,
    elapsedMs,
    ...(event.contentTruncated === true ? { contentTruncated: true } : {}),
  };
}

export function parseSummary(value: unknown, traceId: string): ExecutionTraceSummary | null {
  const summary = asRecord(value);
  const ids = summary && readIds(summary, traceId);
  if (!ids) return null;
  const { startedAt, updatedAt, eventCount, bytes, projectMemory } = summary;
  const isOwnerValid =
    projectMemory === undefined || projectMemory === null || validMemoryOwner(projectMemory);
  if (!validTimestamp(startedAt) || !validTimestamp(updatedAt) || !isOwnerValid) return null;
  if (!isCount(eventCount, EXECUTION_TRACE_LIMITS.eventsPerTrace) || !Number.isInteger(eventCount))
    return null;
  if (!isCount(bytes, EXECUTION_TRACE_LIMITS.fileBytes)) return null;
  return {
    ...ids,
    startedAt,
    updatedAt,
    eventCount,
    bytes,
    ...present({
      model: identifier(summary.model),
      projectMemory: projectMemory ? copyOwner(projectMemory) : projectMemory,
      durationMs: finite(summary.durationMs),
      outcome: oneOf(TRACE_OUTCOMES, summary.outcome),
      truncated: summary.truncated === true ? true : undefined,
      recordingStopped: summary.recordingStopped === true ? true : undefined,
    }),
  };
}

/** A name or id that does not look like a credential; otherwise undefined. */
export function identifier(value: unknown): string | undefined {
  if (typeof value !== "string" || !IDENTIFIER.test(value)) return undefined;
  return redactExecutionTraceContent(value) === value ? value : undefined;
}

export function validMemoryOwner(value: unknown): value is ExecutionTraceOwner {
  const { scopeId, workspace } = asRecord(value) ?? {};
  return (
    typeof scopeId === "string" &&
    /^[0-9a-f]{64}$/.test(scopeId) &&
    typeof workspace === "string" &&
    workspace.length <= MAX_WORKSPACE &&
    isAbsolute(workspace) &&
    !/[\u0000-\u001f\u007f]/.test(workspace)
  );
}

export const copyOwner = ({ scopeId, workspace }: ExecutionTraceOwner): ExecutionTraceOwner => ({
  scopeId,
  workspace,
});

/** The fields that have a value. */
export function present<Fields extends object>(
  fields: Fields,
): { [Key in keyof Fields]?: Exclude<Fields[Key], undefined> } {
  const entries = Object.entries(fields).filter(([, value]) => value !== undefined);
  return Object.fromEntries(entries) as { [Key in keyof Fields]?: Exclude<Fields[Key], undefined> };
}

/** The ids that events and summaries have in common, or null when a required one is missing. */
function readIds(record: JsonRecord, traceId: string) {
  const sessionId = identifier(record.sessionId);
  const turnId = identifier(record.turnId);
  if (record.traceId !== traceId || !sessionId || !turnId) return null;
  const parents = present({
    parentSessionId: identifier(record.parentSessionId),
    parentTurnId: identifier(record.parentTurnId),
  });
  return { traceId, sessionId, turnId, ...parents };
}

function readRetry(value: unknown): ExecutionTraceInput["retry"] {
  const { attempt, reason: given } = asRecord(value) ?? {};
  const reason = oneOf(TRACE_RETRY_REASONS, given);
  return reason && Number.isInteger(attempt) && isCount(attempt) ? { attempt, reason } : undefined;
}

function readContent(
  given: JsonRecord | null,
  { capturePrompts, captureBodies }: Pick<ExecutionTraceFlags, "capturePrompts" | "captureBodies">,
): Pick<SanitizedTraceInput, "content" | "contentTruncated"> {
  const content: { prompt?: string; body?: string } = {};
  let isTruncated = false;
  let room = EXECUTION_TRACE_LIMITS.bodyBytes;
  for (const key of ["prompt", "body"] as const) {
    const text = given?.[key];
    if (typeof text !== "string" || !(key === "prompt" ? capturePrompts : captureBodies)) continue;
    if (Buffer.byteLength(text) > MAX_CONTENT_BYTES) {
      isTruncated = true;
      continue;
    }
    const redacted = redactExecutionTraceContent(text);
    const kept = cutUtf8(redacted, room);
    content[key] = kept;
    isTruncated ||= kept !== redacted;
    room -= Buffer.byteLength(kept);
  }
  return {
    ...(Object.keys(content).length > 0 ? { content } : {}),
    ...(isTruncated ? { contentTruncated: true } : {}),
  };
}

function valuesOf<Key extends string, Value>(
  record: JsonRecord,
  keys: readonly Key[],
  read: (value: unknown) => Value | undefined,
): Partial<Record<Key, Value>> {
  const values: Partial<Record<Key, Value>> = {};
  for (const key of keys) {
    const value = read(record[key]);
    if (value !== undefined) values[key] = value;
  }
  return values;
}

function oneOf<Choice>(choices: readonly Choice[], value: unknown): Choice | undefined {
  return choices.find((choice) => choice === value);
}

function isCount(value: unknown, maximum = Number.MAX_VALUE): value is number {
  return typeof value === "number" && value >= 0 && value <= maximum;
}

const finite = (value: unknown) => (isCount(value) ? value : undefined);

function validTimestamp(value: unknown): value is string {
  return typeof value === "string" && value.length <= MAX_TIMESTAMP && !Number.isNaN(Date.parse(value));
}
