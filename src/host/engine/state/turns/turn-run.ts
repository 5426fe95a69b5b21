import type { CapturedCheckpoint } from "../../../git/checkpoints/checkpoint-capture.ts";
import { type HostToolSet, noHostTools } from "./host-tool-set.ts";
import type { Stream } from "./streamed-parts.ts";
import { noTrace, type TurnTrace } from "./turn-trace.ts";

export type TurnOutcome = "done" | "error" | "cancelled";

/** A prompt that the host itself sends: the result of a background subagent. */
export interface TrustedContinuation {
  readonly deliveryId: string;
  readonly scheduledRunId?: string;
  /** False once the result may no longer be delivered. */
  authorized(): boolean;
}

/** A message sent into the running turn. */
export interface SteeredMessage {
  readonly text: string;
  recordedTurn?: number | undefined;
  /** The conversation holds the message. */
  consumed: boolean;
  /** Whoever sent it was told that the turn has it. */
  accepted: boolean;
}

/** The lifecycle hooks that a turn found. */
export interface TurnHooks {
  /** Runs those of the turn's start. */
  start(): Promise<void>;
  /** Runs those of a turn that is about to end well; a failure ends it in error. */
  complete(): Promise<void>;
  /** Stops what runs; settles once nothing does, and never fails. */
  abort(): Promise<void>;
}

/** A turn in progress. */
export interface TurnRun {
  readonly turnId: string;
  /** How a page calls the new session of a first turn until it learns the id. */
  readonly draftId: string | undefined;
  /** Without one nothing is recorded of the turn. */
  readonly recordedTurn: number | undefined;
  readonly scheduledRunId: string | undefined;
  /** As it was asked for, without what the host adds. */
  readonly prompt: string;
  /** The prompt reaches the agent as it was typed. */
  readonly literal: boolean;
  /** Present when the turn carries a subagent's result and not a person's message. */
  readonly delivery: TrustedContinuation | undefined;
  /** Subagents that the prompt names have begun to work, before its agent has it. */
  delegated: boolean;
  /** The agent has the prompt. */
  sent: boolean;
  cancelled: boolean;
  outcome: TurnOutcome | undefined;
  sawText: boolean;
  sawReasoning: boolean;
  sawTool: boolean;
  /** What the turn ends with when the child ends it now: its last model call failed. */
  failure: string | undefined;
  /** Assistant messages started. */
  modelTurns: number;
  /** Settles when the prompt goes to the child, or when the turn ends before that. */
  readonly dispatched: Signal;
  /** The one preparation of the turn's host tools, shared by all who need it. */
  preparing: Promise<void> | undefined;
  hostTools: HostToolSet;
  trace: TurnTrace;
  hooks: TurnHooks | undefined;
  /** The child has ended its run and the hooks of a good end are at work. */
  completing: "running" | "passed" | undefined;
  /** The snapshot of the working tree from before the prompt. */
  checkpoint: Promise<CapturedCheckpoint | null> | undefined;
  captured: CapturedCheckpoint | null;
  readonly writtenPaths: Set<string>;
  /** Messages that the child has not taken up yet, oldest first. */
  steering: SteeredMessage[];
  /** Settles when it is known whether a child that ended its run goes on with those messages. */
  settling: Promise<void> | undefined;
}

interface Signal {
  readonly reached: Promise<void>;
  readonly isRaised: boolean;
  raise(): void;
}

interface TurnRunOptions {
  turnId: string;
  draftId: string | undefined;
  recordedTurn: number | undefined;
  scheduledRunId: string | undefined;
  prompt: string;
  literal: boolean;
  delivery: TrustedContinuation | undefined;
}

export function newTurnRun(options: TurnRunOptions): TurnRun {
  return {
    ...options,
    delegated: false,
    sent: false,
    cancelled: false,
    outcome: undefined,
    sawText: false,
    sawReasoning: false,
    sawTool: false,
    failure: undefined,
    modelTurns: 0,
    dispatched: newSignal(),
    preparing: undefined,
    hostTools: noHostTools,
    trace: noTrace,
    hooks: undefined,
    completing: undefined,
    checkpoint: undefined,
    captured: null,
    writtenPaths: new Set(),
    steering: [],
    settling: undefined,
  };
}

/** Whether the turn is the one that its session works on, and may go on. */
export function isLive(session: { readonly run: TurnRun | undefined }, run: TurnRun): boolean {
  return session.run === run && !run.cancelled && run.outcome === undefined;
}

export function newSignal(): Signal {
  let isRaised = false;
  let settle = () => {};
  const reached = new Promise<void>((resolve) => {
    settle = resolve;
  });
  return {
    reached,
    get isRaised() {
      return isRaised;
    },
    raise() {
      isRaised = true;
      settle();
    },
  };
}

/** Notes that the turn has something to show for itself. */
export function noteOutput(run: TurnRun, kind: Stream | "tool"): void {
  run.trace.output(kind);
  if (kind === "text") run.sawText = true;
  else if (kind === "tool") run.sawTool = true;
  else run.sawReasoning = true;
}
