import type { JsonRecord } from "../../../../shared/text/json-values.ts";
import type { CapturedCheckpoint } from "../../../git/checkpoints/checkpoint-capture.ts";
import type { ThoughtSpan } from "../../../harness/history/turn-past.ts";
import { deferred } from "../../../waiting/deferred.ts";
import type { TurnRecord } from "../../records/turn-records.ts";
import { FollowedConversation } from "./followed-conversation.ts";
import { type HostToolSet, noHostTools } from "./host-tool-set.ts";
import type { Stream } from "./streamed-parts.ts";
import { noTrace, type TurnTrace } from "./turn-trace.ts";
import { newWork, type TurnWork, type WorkStep } from "./turn-work.ts";

export type TurnOutcome = "done" | "error" | "cancelled";

/** A prompt from the host itself: the result of a background subagent. */
export interface TrustedContinuation {
  readonly deliveryId: string;
  readonly scheduledRunId?: string;
  /** False when the result may no longer be delivered. */
  authorized(): boolean;
}

/** A message sent into the running turn. */
export interface SteeredMessage {
  readonly text: string;
  recordedTurn?: number | undefined;
  /** Its record, once the message was given back. */
  withdrawn?: TurnRecord | undefined;
  /** The message has reached the conversation. */
  consumed: boolean;
  /** The sender was told that the turn has the message. */
  accepted: boolean;
}

/** The lifecycle hooks that a turn found. */
export interface TurnHooks {
  /** Runs the hooks for the start of a turn. */
  start(): Promise<void>;
  /** Runs the hooks for a successful end; if one fails, the turn ends in error. */
  complete(): Promise<void>;
  /** Stops running hooks; settles when none is left, and never fails. */
  abort(): Promise<void>;
}

/** A turn in progress. */
export interface TurnRun {
  readonly turnId: string;
  /** The id that the page uses for a new session until it learns the real one. */
  readonly draftId: string | undefined;
  /** If absent, nothing of the turn is recorded. */
  readonly recordedTurn: number | undefined;
  readonly scheduledRunId: string | undefined;
  /** The person's text, without what the host adds. */
  readonly prompt: string;
  /** The agent gets the prompt exactly as it was written. */
  readonly literal: boolean;
  /** The time of the request. The turn's duration includes the start of the agent. */
  readonly requestedAt?: number | undefined;
  /** Present when the turn carries a subagent's result and not a person's message. */
  readonly delivery: TrustedContinuation | undefined;
  /** Subagents that the prompt names began to work before the session's own agent had it. */
  delegated: boolean;
  /** The agent has the prompt. */
  sent: boolean;
  cancelled: boolean;
  outcome: TurnOutcome | undefined;
  sawText: boolean;
  sawReasoning: boolean;
  sawTool: boolean;
  /** The finished blocks of the message that the agent is writing. It only stores them at the message's end. */
  said: JsonRecord[];
  /** For subagents, whose conversation the person can watch. */
  readonly followed: FollowedConversation;
  /** The duration of each thought. */
  readonly thoughts: ThoughtSpan[];
  /** The error of the last model call; if the child ends its run now, the turn ends with it. */
  failure: string | undefined;
  /** Assistant messages started. */
  modelTurns: number;
  /** Aborted when the turn does not end well; the subagents that its prompt names stop with it. */
  readonly halted: AbortController;
  /** Settles when the prompt goes to the child, or when the turn ends before that. */
  readonly dispatched: Signal;
  /** The preparation of the turn's host tools, shared by all who need them. */
  preparing: Promise<void> | undefined;
  hostTools: HostToolSet;
  trace: TurnTrace;
  hooks: TurnHooks | undefined;
  /** Set when the child has ended its run and the hooks for a successful end are running or have passed. */
  completing: "running" | "passed" | undefined;
  /** The snapshot of the working tree from before the prompt. */
  checkpoint: Promise<CapturedCheckpoint | null> | undefined;
  captured: CapturedCheckpoint | null;
  /** Hooks or subagents that the prompt names began to work before the session's own agent had it. */
  begun: boolean;
  readonly work: TurnWork;
  /** When the model asked for the tool calls that are running. */
  askedAt: number;
  /** The running tool calls of this conversation, as steps of the turn's work. */
  readonly openSteps: Map<string, WorkStep>;
  /** Messages that the child has not taken up yet, oldest first. */
  steering: SteeredMessage[];
  /** Settles when it is known whether a child that has ended its run will still answer those messages. */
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
  requestedAt?: number | undefined;
  delivery: TrustedContinuation | undefined;
  /** The work of the session's subagents since the last turn. */
  work?: TurnWork | undefined;
}

export function newTurnRun({ work = newWork(), ...options }: TurnRunOptions): TurnRun {
  return {
    ...options,
    delegated: false,
    sent: false,
    cancelled: false,
    outcome: undefined,
    sawText: false,
    sawReasoning: false,
    sawTool: false,
    said: [],
    followed: new FollowedConversation(),
    thoughts: [],
    failure: undefined,
    modelTurns: 0,
    halted: new AbortController(),
    dispatched: newSignal(),
    preparing: undefined,
    hostTools: noHostTools,
    trace: noTrace,
    hooks: undefined,
    completing: undefined,
    checkpoint: undefined,
    captured: null,
    begun: false,
    work,
    askedAt: work.since,
    openSteps: new Map(),
    steering: [],
    settling: undefined,
  };
}

/** Whether the turn is still its session's running turn and has not been stopped. */
export function isLive(session: { readonly run: TurnRun | undefined }, run: TurnRun): boolean {
  return session.run === run && !run.cancelled && run.outcome === undefined;
}

export function newSignal(): Signal {
  let isRaised = false;
  const { promise: reached, resolve: settle } = deferred();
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

/** Notes that the turn has produced text or a tool call. */
export function noteOutput(run: TurnRun, kind: Stream | "tool"): void {
  run.trace.output(kind);
  if (kind === "text") run.sawText = true;
  else if (kind === "tool") run.sawTool = true;
  else run.sawReasoning = true;
}
