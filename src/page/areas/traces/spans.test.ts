/*
 * Checks how recorded events become the steps of a run, and how the run's time is then divided
 * among the model, the tools and the rest.
 */
import { expect, test } from "vitest";
import type { ExecutionTraceEvent } from "../../../shared/traces/execution-trace.ts";
import { sharesOf, spansOf } from "./spans.ts";

/**
 * The cast lets each test name just the fields that matter to it.
 */
const event = (fields: Partial<ExecutionTraceEvent>) => fields as ExecutionTraceEvent;

test("a run is told by its steps, each with what belongs to it", () => {
  const spans = spansOf([
    event({ kind: "turn", phase: "started", elapsedMs: 0 }),
    event({ kind: "turn", phase: "updated", elapsedMs: 90, content: { prompt: "list the files" } }),
    event({
      kind: "first_output",
      phase: "completed",
      messageAttemptId: "m",
      elapsedMs: 300,
      durationMs: 200,
    }),
    event({
      kind: "model_attempt",
      phase: "completed",
      messageAttemptId: "m",
      elapsedMs: 1000,
      durationMs: 900,
    }),
    event({ kind: "tool", phase: "started", toolCallId: "t", messageAttemptId: "m", elapsedMs: 1000 }),
    event({
      ...{ kind: "tool", phase: "completed", name: "bash", toolCallId: "t", messageAttemptId: "m" },
      ...{ elapsedMs: 3000, durationMs: 2000, outcome: "error", content: { body: "exit 1" } },
      contentTruncated: true,
    }),
    event({ kind: "retry", phase: "updated", messageAttemptId: "n", elapsedMs: 3100 }),
    event({
      kind: "model_attempt",
      phase: "completed",
      messageAttemptId: "n",
      elapsedMs: 3600,
      durationMs: 500,
    }),
  ]);
  // A start is the end minus the duration: 1000 − 900 = 100 and 3600 − 500 = 3100. The prompt goes
  // to the first model step alone, because the collected requests are emptied after each answer.
  expect(spans).toMatchObject([
    { kind: "model", from: 100, to: 1000, firstOutputMs: 200, isRepeated: false, texts: ["list the files"] },
    { kind: "tool", name: "bash", hasFailed: true, texts: ["exit 1"], isCut: true },
    { kind: "model", from: 3100, isRepeated: true, texts: [] },
  ]);
  // The model took 900 + 500 = 1400 and the tool 2000, which leaves 600 of 4000.
  expect(sharesOf(spans, 4000)).toEqual({ model: 1400, tools: 2000, rest: 600 });
});

test("tools that ran at the same time don't count twice", () => {
  const tool = (elapsedMs: number, durationMs: number) =>
    event({ kind: "tool", phase: "completed", toolCallId: `t${elapsedMs}`, elapsedMs, durationMs });
  // The calls cover 1000 to 1500, 1000 to 3000 and 3500 to 4000. The first lies within the second,
  // so they add 500, 1500 and 500.
  const spans = spansOf([tool(1500, 500), tool(3000, 2000), tool(4000, 500)]);
  expect(sharesOf(spans, 5000)).toEqual({ model: 0, tools: 2500, rest: 2500 });
});
