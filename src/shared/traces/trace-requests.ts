/*
 * Declares, as types only, what the requests to list, read, configure and clear execution traces
 * take and answer.
 */
import type { Method, Nothing } from "../protocol/method.ts";
import type { ExecutionTraceEvent, ExecutionTraceFlags, ExecutionTraceSummary } from "./execution-trace.ts";

/**
 * Shared by listing and reading; a caller may leave out either member, and both answers can carry
 * a `nextOffset`.
 */
interface Page {
  offset?: number;
  limit?: number;
}

export interface TraceMethods {
  /** The newest first. */
  "app/executionTrace/list": Method<
    Page & { sessionId?: string },
    { items: ExecutionTraceSummary[]; nextOffset?: number; config: ExecutionTraceFlags }
  >;
  "app/executionTrace/read": Method<
    Page & { traceId: string },
    { events: ExecutionTraceEvent[]; nextOffset?: number }
  >;
  "app/executionTrace/configure": Method<
    { patch: Partial<ExecutionTraceFlags> },
    { config: ExecutionTraceFlags }
  >;
  /** Deletes all traces. */
  "app/executionTrace/clear": Method<undefined, Nothing>;
}
