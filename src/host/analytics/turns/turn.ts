/*
 * Builds the state of one turn and changes it as usage, ended tools and questions arrive. The
 * state is a plain mutable object that the functions here share: endTool moves the current mode,
 * ask feeds the plan detection, and addUsage keeps sums and a peak. The two identity functions
 * turn it into the properties that name the turn in an event.
 */
import type { SkillInvocationMetadata } from "../../../shared/prompts/skill-envelope.ts";
import type { AgentIntent } from "../../../shared/protocol/agent-events.ts";
import type { AgentMode } from "../../../shared/timeline/timeline-item.ts";
import type { AnalyticsEventName, AnalyticsProperties, BoundAnalyticsSink } from "../events.ts";
import { Cards } from "./cards.ts";
import { skillAnalyticsProperties } from "./invocations.ts";
import { PlanDetection } from "./plan-detection.ts";
import { isTrackable, ToolCalls } from "./tool-calls.ts";

/**
 * Looked up with the exact tool name, without the trimming and lowercasing that the family of a
 * call gets.
 */
const PLAN_ACTIONS = new Map<string, AgentMode>([
  ["plan_exit", "build"],
  ["plan_enter", "plan"],
]);

export type Execution = "local" | "cloud";
export type TerminalStatus = "done" | "error" | "cancelled";

export interface TurnAnalyticsMetadata {
  turnId: string;
  draftId: string;
  sessionId?: string;
  model?: string;
  mode?: AgentMode;
  permissionMode?: string;
  turnIndex?: number;
  intent?: AgentIntent;
  newSession?: boolean;
  execution?: Execution;
  skill?: SkillInvocationMetadata | null;
}

/**
 * What is counted of one turn. It copies single fields of the request, since a turn that never ends would keep the
 * whole request in memory.
 */
export interface Turn {
  turnId: string;
  draftId: string;
  turnIndex: number | undefined;
  permissionMode: string;
  newSession: boolean;
  intent: AgentIntent | undefined;
  skill: AnalyticsProperties | null;
  sessionId: string;
  model: string;
  mode: AgentMode;
  /** Changes when the agent itself enters or leaves plan mode. */
  currentMode: AgentMode;
  execution: Execution;
  startedAt: number | null;
  accepted: boolean;
  terminal: TerminalStatus | null;
  /**
   * Null unless the turn began in plan mode, hence the optional calls in ask.
   */
  plan: PlanDetection | null;
  /**
   * Stays true once set: entering plan mode again changes only currentMode.
   */
  leftPlan: boolean;
  inputTokens: number;
  outputTokens: number;
  peakContextPercent: number;
  contextWindow: number;
  tools: ToolCalls;
  questions: Cards;
  permissions: Cards;
  /** Held until the harness has taken the turn; a refused turn leaves no trace. */
  held: { event: AnalyticsEventName; properties: AnalyticsProperties }[];
  sink: BoundAnalyticsSink;
}

export function newTurn(
  metadata: TurnAnalyticsMetadata,
  startedAt: number | null,
  sink: BoundAnalyticsSink,
): Turn {
  const { turnId, draftId, turnIndex, intent, sessionId = "", model = "", mode = "build" } = metadata;
  // Without a session id, or with an empty one, the session counts as new unless the caller says
  // otherwise.
  const { permissionMode = "auto", execution = "local", newSession = !sessionId } = metadata;
  return {
    ...{ turnId, draftId, turnIndex, permissionMode, newSession, intent, sessionId, model, mode, execution },
    skill: skillAnalyticsProperties(metadata.skill, { delivery: "start", mode }),
    currentMode: mode,
    startedAt,
    accepted: false,
    terminal: null,
    plan: mode === "plan" ? new PlanDetection() : null,
    leftPlan: false,
    inputTokens: 0,
    outputTokens: 0,
    peakContextPercent: 0,
    contextWindow: 0,
    tools: new ToolCalls(),
    questions: new Cards(),
    permissions: new Cards(),
    held: [],
    sink,
  };
}

export function turnIdentity(turn: Turn): AnalyticsProperties {
  // An empty session id adds no property, while a turn index of 0 is kept because it is compared
  // with undefined.
  return {
    ...(turn.sessionId && { agent_session_id: turn.sessionId }),
    turn_id: turn.turnId,
    mode: turn.mode,
    execution: turn.execution,
    ...(turn.turnIndex !== undefined && { turn_index: turn.turnIndex }),
  };
}

export function intentIdentity(turn: Turn): AnalyticsProperties {
  return {
    ...(turn.sessionId && { agent_session_id: turn.sessionId }),
    turn_id: turn.turnId,
    execution: turn.execution,
  };
}

export function addUsage(
  turn: Turn,
  usage: { inputTokens: number; outputTokens: number; contextLimit: number },
): void {
  const input = counter(usage.inputTokens);
  const output = counter(usage.outputTokens);
  const limit = counter(usage.contextLimit);
  turn.inputTokens += input;
  turn.outputTokens += output;
  // A limit of 0 gives 0 percent instead of a division by zero. With 90000 input and 10000 output
  // tokens of 200000, the result is 50.
  const percent = limit === 0 ? 0 : Math.min(100, ((input + output) / limit) * 100);
  // The window belongs to the peak: after 50 percent of 200000, a later 10 percent of 1000000
  // leaves both values as they are. On a tie the newer limit wins.
  if (percent >= turn.peakContextPercent) {
    turn.peakContextPercent = percent;
    turn.contextWindow = limit;
  }
}

/** A call that ended well may have changed the mode: the agent's own plan tools do. */
export function endTool(turn: Turn, callId: string, name: string, failed: boolean): void {
  // Stops a repeated end from changing the mode a second time.
  if (!turn.tools.end(callId, name, failed)) return;
  const mode = PLAN_ACTIONS.get(name);
  if (!mode || failed) return;
  turn.currentMode = mode;
  if (mode === "build" && turn.mode === "plan") turn.leftPlan = true;
}

export function ask(turn: Turn, cards: Cards, id: string, size: number): void {
  // Asking again for a pending card must not count as new activity in the plan.
  if (!isTrackable(id) || cards.isPending(id)) return;
  turn.plan?.activity();
  // If the card isn't taken, the plan detection gives up, so the turn no longer reports that it
  // ended with an answer.
  if (!cards.ask(id, size)) turn.plan?.saturate();
}

export function counter(value: number): number {
  // NaN and infinite values become 0, as does -3, and 12.9 becomes 12. One bad report therefore
  // can't spoil the sums.
  return Number.isFinite(value) ? Math.max(0, Math.trunc(value)) : 0;
}
