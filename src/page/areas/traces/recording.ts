/*
 * Supplies sample data for the traces page: fixed answers to its requests, and an intent that
 * opens the page. The events are computed once, when the module loads, and both listed runs get
 * the same ones, since the answer doesn't depend on the trace asked for.
 */
import type { ExecutionTraceEvent, ExecutionTraceSummary } from "../../../shared/traces/execution-trace.ts";
import { record, shellAfter } from "../../host/recording.ts";

const summary = (traceId: string, fields: Partial<ExecutionTraceSummary> = {}): ExecutionTraceSummary => ({
  traceId,
  sessionId: "s1",
  turnId: traceId,
  model: "sonda-3-grande",
  startedAt: new Date(Date.now() - 3_600_000).toISOString(),
  updatedAt: new Date().toISOString(),
  eventCount: 84,
  bytes: 4000,
  outcome: "success",
  durationMs: 192_000,
  ...fields,
});

/** The steps of a run: seconds, and the tool's name or none for the model. */
const STEPS: readonly [seconds: number, tool?: string][] = [
  [9],
  [1, "read"],
  [21],
  [1, "edit"],
  [40],
  [58, "bash"],
  [22],
  [31, "bash"],
  [9],
];
/**
 * Ends at 192,000, the default duration in summary, so the steps fill that run without a gap.
 */
let elapsedMs = 0;
const events = STEPS.map(([seconds, tool], index) => {
  // Added before the event is built, because elapsedMs marks the end of a step. The first three
  // steps end at 9,000, 10,000 and 31,000; taking off their durations gives the starts 0, 9,000
  // and 10,000.
  elapsedMs += seconds * 1000;
  return {
    kind: tool ? "tool" : "model_attempt",
    phase: "completed",
    durationMs: seconds * 1000,
    elapsedMs,
    ...(tool ? { name: tool, toolCallId: `t${index}` } : { messageAttemptId: `m${index}` }),
    outcome: seconds === 58 ? "error" : "success",
    ...(tool === "bash" && { content: { body: "npm test -- frete\n✖ carrinho com um item e cupom" } }),
  } as ExecutionTraceEvent;
});

export const traces = record({
  answers: {
    "sessions/list": {
      sessions: [
        {
          ...{ id: "s1", cwd: "/home/ana/bancada", title: "Frete some com um item só" },
          ...{ status: "idle", createdAt: 1, updatedAt: 1 },
        },
      ],
    },
    "app/executionTrace/list": {
      items: [summary("a"), summary("b", { outcome: "error", durationMs: 110_000, eventCount: 31 })],
      config: { enabled: true, capturePrompts: false, captureBodies: true },
    },
    "app/executionTrace/read": { events },
    "app/executionTrace/configure": ({ patch }) => ({
      config: { enabled: true, capturePrompts: false, captureBodies: true, ...patch },
    }),
    "app/executionTrace/clear": {},
  },
  later: [shellAfter(0, { kind: "intent", intent: { kind: "tab", tab: "settings", page: "traces" } })],
});
