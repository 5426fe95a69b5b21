import type { TokenUsage } from "../../../../shared/models/token-usage.ts";
import type { ActiveTool } from "./active-tools.ts";
import type { Stream } from "./streamed-parts.ts";

export type TraceOutcome = "success" | "error" | "cancelled" | "unknown";

/** Receives the events for a turn's execution trace. No call fails or waits, so tracing never changes the turn. */
export interface TurnTrace {
  promptDispatched(message: string): void;
  output(kind: Stream | "tool"): void;
  /** `attempt` identifies the message within this host; `modelTurns` counts the turn's messages. */
  messageStarted(attempt: string, modelTurns: number): void;
  messageEnded(outcome: TraceOutcome): void;
  partPublished(stream: Stream, text: string): void;
  usage(usage: TokenUsage): void;
  toolStarted(tool: ActiveTool): void;
  toolEnded(callId: string, isError: boolean, output: string): void;
  close(outcome: TraceOutcome): void;
}

export const noTrace: TurnTrace = {
  promptDispatched: () => {},
  output: () => {},
  messageStarted: () => {},
  messageEnded: () => {},
  partPublished: () => {},
  usage: () => {},
  toolStarted: () => {},
  toolEnded: () => {},
  close: () => {},
};
