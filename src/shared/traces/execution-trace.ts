export const EXECUTION_TRACE_VERSION = 1;

export const EXECUTION_TRACE_LIMITS = Object.freeze({
  retentionDays: 7,
  /** Limit for all traces together. */
  totalBytes: 50 * 1024 * 1024,
  /** Limit for one trace's event log. */
  fileBytes: 5 * 1024 * 1024,
  /** Limit for the content of one event. */
  bodyBytes: 64 * 1024,
  /** Limit for one line of an event log. */
  eventBytes: 96 * 1024,
  eventsPerTrace: 20_000,
});

export const TRACE_KINDS = [
  "session",
  "turn",
  "model_attempt",
  "tool",
  "context",
  "retry",
  "first_output",
  "availability",
] as const;
export const TRACE_PHASES = ["started", "updated", "completed"] as const;
export const TRACE_OUTCOMES = ["success", "error", "cancelled", "unknown"] as const;
export const TRACE_USAGE_KEYS = [
  "inputTokens",
  "outputTokens",
  "cacheReadTokens",
  "cacheWriteTokens",
  "contextTokens",
  "contextWindow",
  "costUsd",
] as const;
export const TRACE_AVAILABILITY_KEYS = [
  "modelAttempts",
  "retries",
  "contextUsage",
  "assembledPrompt",
  "providerRequestBody",
] as const;
export const TRACE_AVAILABILITIES = ["observed", "inferred", "unavailable"] as const;
export const TRACE_RETRY_REASONS = ["runtime_retry", "rate_limit", "unknown"] as const;

type TraceOutcome = (typeof TRACE_OUTCOMES)[number];

/** An event of a turn, as it is passed to the recorder. */
export interface ExecutionTraceInput {
  kind: (typeof TRACE_KINDS)[number];
  phase: (typeof TRACE_PHASES)[number];
  /** The assistant message to which it belongs. */
  messageAttemptId?: string;
  toolCallId?: string;
  model?: string;
  name?: string;
  durationMs?: number;
  outcome?: TraceOutcome;
  usage?: Partial<Record<(typeof TRACE_USAGE_KEYS)[number], number>>;
  /** Whether the host sees this kind of information directly, infers it, or cannot see it. */
  availability?: Partial<
    Record<(typeof TRACE_AVAILABILITY_KEYS)[number], (typeof TRACE_AVAILABILITIES)[number]>
  >;
  retry?: { attempt: number; reason: (typeof TRACE_RETRY_REASONS)[number] };
  /** Only stored as far as the person allows it, and without credentials. */
  content?: { prompt?: string; body?: string };
}

/** One line of a trace's event log. */
export interface ExecutionTraceEvent extends ExecutionTraceInput {
  /** Some content was cut or left out because of its size. */
  contentTruncated?: true;
  v: typeof EXECUTION_TRACE_VERSION;
  traceId: string;
  sessionId: string;
  turnId: string;
  parentSessionId?: string;
  parentTurnId?: string;
  /** ISO 8601. */
  timestamp: string;
  /** Milliseconds since the trace began. */
  elapsedMs: number;
}

/** The project memory to which a trace belongs; only its account may read the trace. */
export interface ExecutionTraceOwner {
  scopeId: string;
  workspace: string;
}

export interface ExecutionTraceSummary {
  traceId: string;
  sessionId: string;
  turnId: string;
  parentSessionId?: string;
  parentTurnId?: string;
  model?: string;
  projectMemory?: ExecutionTraceOwner | null;
  startedAt: string;
  updatedAt: string;
  eventCount: number;
  bytes: number;
  outcome?: TraceOutcome;
  durationMs?: number;
  /** At least one event is missing. */
  truncated?: true;
  /** No more events will be recorded. */
  recordingStopped?: true;
}

export interface ExecutionTraceFlags {
  enabled: boolean;
  capturePrompts: boolean;
  captureBodies: boolean;
}
