import type { ExecutionTraceEvent } from "../../../shared/traces/execution-trace.ts";

/** A part of a run: one answer of the model, or one tool call. */
export interface Span {
  kind: "model" | "tool";
  /** The tool's name. */
  name: string;
  /** Milliseconds since the run began. */
  from: number;
  to: number;
  hasFailed: boolean;
  /** The model was asked again after a failure. */
  isRepeated: boolean;
  /** The time until the model began to answer. */
  firstOutputMs?: number;
  /** The recorded texts that were sent and received. */
  texts: readonly string[];
  /** Some texts were too long to be recorded completely. */
  isCut: boolean;
}

export function spansOf(events: readonly ExecutionTraceEvent[]): Span[] {
  const spans: Span[] = [];
  /** The request is recorded separately from its answer. */
  let sent: ExecutionTraceEvent[] = [];
  for (const event of events) {
    const { content, kind, phase } = event;
    if (content?.prompt !== undefined) sent.push(event);
    if (phase !== "completed") continue;
    if (kind === "tool") spans.push(spanOf(event, events));
    if (kind === "model_attempt") {
      spans.push(spanOf(event, events, sent));
      sent = [];
    }
  }
  return spans.toSorted((a, b) => a.from - b.from);
}

function spanOf(
  event: ExecutionTraceEvent,
  events: readonly ExecutionTraceEvent[],
  sent: readonly ExecutionTraceEvent[] = [],
): Span {
  const isTool = event.kind === "tool";
  const own = events.filter((other) =>
    isTool
      ? other.toolCallId !== undefined && other.toolCallId === event.toolCallId
      : other.toolCallId === undefined && other.messageAttemptId === event.messageAttemptId,
  );
  const firstOutput = own.find(({ kind }) => kind === "first_output")?.durationMs;
  return {
    kind: isTool ? "tool" : "model",
    name: isTool ? (event.name ?? "") : "",
    from: Math.max(0, event.elapsedMs - (event.durationMs ?? 0)),
    to: event.elapsedMs,
    hasFailed: event.outcome === "error",
    isRepeated: own.some(({ kind }) => kind === "retry"),
    ...(firstOutput !== undefined && { firstOutputMs: firstOutput }),
    texts: [...sent, ...own].flatMap(({ content }) => content?.prompt ?? content?.body ?? []),
    isCut: [...sent, ...own].some(({ contentTruncated }) => contentTruncated),
  };
}

/** The time taken by the model and by tools, and the rest of the run. */
export function sharesOf(spans: readonly Span[], totalMs: number) {
  const [model, tools] = [timeOf(spans, "model"), timeOf(spans, "tool")];
  return { model, tools, rest: Math.max(0, totalMs - model - tools) };
}

/** The time in which any of these steps went on: several tools of one answer run at once. */
function timeOf(spans: readonly Span[], kind: Span["kind"]): number {
  let [time, end] = [0, 0];
  for (const { from, to } of spans.filter((span) => span.kind === kind)) {
    time += Math.max(0, to - Math.max(from, end));
    end = Math.max(end, to);
  }
  return time;
}
