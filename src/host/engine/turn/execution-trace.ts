/*
 * Turns what happens during an agent's turn into trace events, each tied to the assistant message
 * it belongs to and, when something completes, given a duration. A turn that starts gets a
 * recording, which remembers the open message and the open tools until they end or the turn
 * closes; a turn that fails to start gets only a short start and end. Without a writer nothing is
 * recorded and callers need not care. Once the turn is closed, later events are dropped.
 */
import { realpathSync } from "node:fs";
import type { TokenUsage } from "../../../shared/models/token-usage.ts";
import type { ExecutionTraceInput, ExecutionTraceOwner } from "../../../shared/traces/execution-trace.ts";
import type { AgentStartOptions, SubagentChildPolicy } from "../../runners/session-runner.ts";
import { executionTraceMemoryOwner } from "../../traces/access.ts";
import type { ExecutionTraceWriter } from "../../traces/trace-writer.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import type { ActiveTool } from "../state/turns/active-tools.ts";
import type { Stream } from "../state/turns/streamed-parts.ts";
import type { TurnRun } from "../state/turns/turn-run.ts";
import { noTrace, type TraceOutcome, type TurnTrace } from "../state/turns/turn-trace.ts";

/** The host can't see what the child exchanges with the model. */
const NOT_OBSERVED = {
  modelAttempts: "unavailable",
  retries: "unavailable",
  contextUsage: "unavailable",
  assembledPrompt: "unavailable",
  providerRequestBody: "unavailable",
} as const;

/**
 * Falls back to `noTrace` when the engine gives no writer, so `run.trace` can be called without a
 * check. The three opening events are written before the recording exists, so they precede
 * whatever the turn reports.
 */
export function openTurnTrace(engine: Engine, session: LiveSession, run: TurnRun): TurnTrace {
  const { id, model, mode, subagentChild } = session;
  const writer = openWriter(engine, {
    ...{ sessionId: id, turnId: run.turnId, model, parent: subagentChild },
    // A function, so the real path of the folder is looked up only if the owner is asked for and
    // the registry names none.
    ownMemory: () => memoryOwner(session),
  });
  if (!writer) return noTrace;
  writer.write({ kind: "availability", phase: "updated", availability: NOT_OBSERVED });
  writer.write({ kind: "session", phase: "updated", name: "child_attached", model });
  writer.write({ kind: "turn", phase: "started", name: mode, model });
  return new TurnRecording(writer, session);
}

/** Traces a turn that failed to start, under its draft when there is no session yet. */
export function traceStartFailure(engine: Engine, options: AgentStartOptions, startedAt: number): void {
  const { sessionId = options.draftId, turnId, model, subagentChild: parent } = options;
  const writer = openWriter(engine, { sessionId, turnId, model, parent });
  if (!writer) return;
  writer.write({ kind: "turn", phase: "started", name: "startup" });
  // `startedAt` has to come from `performance.now()` too; a `Date.now()` value would give a
  // meaningless duration.
  const durationMs = performance.now() - startedAt;
  writer.write({ kind: "turn", phase: "completed", name: "startup", outcome: "error", durationMs });
  writer.close();
}

interface TracedTurn {
  sessionId: string;
  turnId: string;
  model: string | undefined;
  parent: SubagentChildPolicy | undefined;
  /** The owner of the trace when the list of sessions names none. */
  ownMemory?(): ExecutionTraceOwner | null;
}

function openWriter(engine: Engine, turn: TracedTurn): ExecutionTraceWriter | undefined {
  const { sessionId, turnId, model, parent, ownMemory } = turn;
  return engine.openTraceWriter({
    sessionId,
    turnId,
    ...(model && { model }),
    ...(parent && { parentSessionId: parent.parentSessionId, parentTurnId: parent.parentTurnId }),
    projectMemory: () =>
      executionTraceMemoryOwner(sessionId, parent?.parentSessionId, engine.registry.getEntry) ??
      ownMemory?.(),
  });
}

/**
 * Null without a project memory or when its prompt is empty. `realpathSync.native` throws if the
 * folder no longer exists.
 */
function memoryOwner({ projectMemory, cwd }: LiveSession): ExecutionTraceOwner | null {
  return projectMemory?.prompt
    ? { scopeId: projectMemory.scopeId, workspace: realpathSync.native(cwd) }
    : null;
}

interface Step {
  readonly startedAt: number;
  /** The assistant message to which the step belongs. */
  readonly attempt: string | undefined;
}

/** Writes a turn's events with the step they belong to and their duration. */
class TurnRecording implements TurnTrace {
  /** Removed when the turn is over. */
  #writer: ExecutionTraceWriter | undefined;
  readonly #session: LiveSession;
  readonly #startedAt = performance.now();
  /**
   * Tools that have started and not ended, by call id. An entry is removed when its end is
   * written, so a tool is completed once at most.
   */
  readonly #tools = new Map<string, Step & { name: string }>();
  /** The assistant message under way. */
  #message: (Step & { sawOutput: boolean }) | undefined;
  /**
   * Outlives the message itself: tools run and parts are published after their message has ended,
   * and still need its id.
   */
  #lastAttempt: string | undefined;
  /**
   * Whether the message that ended last failed; the next one to start then counts as a retry.
   */
  #lastFailed = false;
  #sawOutput = false;

  constructor(writer: ExecutionTraceWriter, session: LiveSession) {
    this.#writer = writer;
    this.#session = session;
  }

  promptDispatched(prompt: string): void {
    this.#write({ kind: "turn", phase: "updated", name: "prompt_dispatched", content: { prompt } });
  }

  /**
   * Notes two firsts: the turn's, which a tool call can also be, and each message's, which only
   * streamed output can be. Text in message 1:1 gives "turn_text" and "assistant_text"; text in
   * 1:2 then gives only "assistant_text".
   */
  output(kind: Stream | "tool"): void {
    if (!this.#sawOutput) {
      this.#sawOutput = true;
      this.#complete({ kind: "first_output", name: `turn_${kind}` }, this.#startedAt);
    }
    const message = this.#message;
    if (!message || message.sawOutput || kind === "tool") return;
    message.sawOutput = true;
    this.#complete(
      { kind: "first_output", name: `assistant_${kind}`, ...ofMessage(message) },
      message.startedAt,
    );
  }

  messageStarted(attempt: string, modelTurns: number): void {
    // Closes a message that never reported its end. This must precede the check below, since it
    // also resets `#lastFailed`: only a message that ended with "error" leads to a retry event.
    this.messageEnded("unknown");
    const message = { attempt, startedAt: performance.now(), sawOutput: false };
    if (this.#lastFailed) {
      this.#write({
        ...{ kind: "retry", phase: "updated", name: "assistant_message_after_error", ...ofMessage(message) },
        availability: { retries: "inferred" },
        retry: { attempt: modelTurns, reason: "unknown" },
      });
    }
    // Cleared after use, so one failure marks one retry.
    this.#lastFailed = false;
    this.#message = message;
    this.#lastAttempt = attempt;
    // The model is read from the session at each message, as it may change after the trace was
    // opened.
    this.#write({
      ...{ kind: "model_attempt", phase: "started", name: "assistant_message", ...ofMessage(message) },
      model: this.#session.model,
      availability: { modelAttempts: "unavailable" },
    });
  }

  /**
   * Does nothing when no message is open, so a second end is harmless and `#lastFailed` keeps what
   * the first one set.
   */
  messageEnded(outcome: TraceOutcome): void {
    const message = this.#message;
    if (!message) return;
    this.#message = undefined;
    this.#lastFailed = outcome === "error";
    this.#complete(
      { kind: "model_attempt", name: "assistant_message", ...ofMessage(message), outcome },
      message.startedAt,
    );
  }

  /**
   * Uses the last attempt instead of the open message, because a part may be published when its
   * message is already over.
   */
  partPublished(stream: Stream, body: string): void {
    const attempt = this.#lastAttempt;
    this.#write({
      ...{ kind: "model_attempt", phase: "updated", name: `assistant_${stream}`, ...ofMessage({ attempt }) },
      content: { body },
    });
  }

  usage({ inputTokens, outputTokens, contextLimit }: TokenUsage): void {
    // Usage that arrives between messages belongs to none and is dropped.
    if (!this.#message) return;
    this.#write({
      ...{ kind: "context", phase: "updated", ...ofMessage(this.#message) },
      usage: { inputTokens, outputTokens, contextTokens: inputTokens, contextWindow: contextLimit },
      availability: { contextUsage: "observed" },
    });
  }

  toolStarted({ callId, name, args }: ActiveTool): void {
    const step = { startedAt: performance.now(), attempt: this.#lastAttempt, name };
    this.#tools.set(callId, step);
    this.#write({
      ...{ kind: "tool", phase: "started", name, toolCallId: callId, ...ofMessage(step) },
      content: { body: JSON.stringify(args) },
    });
  }

  toolEnded(callId: string, isError: boolean, body: string): void {
    this.#endTool(callId, isError ? "error" : "success", { body });
  }

  /**
   * Ends what is still open before the turn itself, so no step is left without an end. Open steps
   * take the turn's outcome, except on success: a tool still running when a turn succeeds is
   * "unknown", while in a cancelled turn it is "cancelled".
   */
  close(outcome: TraceOutcome): void {
    const unfinished = outcome === "success" ? "unknown" : outcome;
    this.messageEnded(unfinished);
    for (const callId of [...this.#tools.keys()]) this.#endTool(callId, unfinished);
    this.#complete({ kind: "turn", outcome }, this.#startedAt);
    this.#writer?.close();
    // From here on `#write` does nothing, so events that come late cannot reach a closed writer.
    this.#writer = undefined;
  }

  #endTool(callId: string, outcome: TraceOutcome, content?: ExecutionTraceInput["content"]): void {
    const step = this.#tools.get(callId);
    // Ignores ids that never started or have already ended, such as a tool result arriving after
    // `close`.
    if (!step) return;
    this.#tools.delete(callId);
    this.#complete(
      {
        ...{ kind: "tool", name: step.name, toolCallId: callId, ...ofMessage(step), outcome },
        ...(content && { content }),
      },
      step.startedAt,
    );
  }

  #complete(event: Omit<ExecutionTraceInput, "phase">, startedAt: number): void {
    this.#write({ ...event, phase: "completed", durationMs: performance.now() - startedAt });
  }

  #write(event: ExecutionTraceInput): void {
    this.#writer?.write(event);
  }
}

/**
 * Leaves the key out altogether when there is no message yet, instead of setting it to undefined.
 */
const ofMessage = ({ attempt }: Pick<Step, "attempt">) =>
  attempt === undefined ? {} : { messageAttemptId: attempt };
