import { createHash } from "node:crypto";
import { INTERACTION_LIMITS } from "../../shared/interactions/interaction-requests.ts";
import type { SkillInvocationMetadata } from "../../shared/prompts/skill-envelope.ts";
import type { AgentEvent, AgentIntent } from "../../shared/protocol/agent-events.ts";
import { boundedUtf8Size } from "../../shared/text/utf8-size.ts";
import type { AgentMode } from "../../shared/timeline/timeline-item.ts";
import {
  ANALYTICS_EVENTS,
  type AnalyticsEventName,
  type AnalyticsProperties,
  type AnalyticsSink,
  type BoundAnalyticsSink,
  boundSink,
  recordEvent,
} from "./events.ts";
import { isShortId, PlanDetection } from "./plan-detection.ts";

const AGENT_ANALYTICS_LIMITS = {
  activeTurns: 64,
  toolCalls: 1024,
  cards: INTERACTION_LIMITS.pendingRequestCount,
  pendingCaptures: 2 * INTERACTION_LIMITS.pendingRequestCount,
} as const;

const EDIT_TOOLS = new Set(["ast_edit", "edit", "edit_file", "patch", "apply_patch", "write", "write_file"]);
const SHELL_TOOLS = new Set(["bash", "shell", "exec", "execute", "command", "run_command", "terminal"]);
const PLAN_ACTIONS = new Map<string, AgentMode>([
  ["plan_exit", "build"],
  ["plan_enter", "plan"],
]);
const OUTCOMES = { done: "completed", error: "failed", cancelled: "cancelled" } as const;

type Execution = "local" | "cloud";
type TerminalStatus = keyof typeof OUTCOMES;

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

interface SkillContext {
  delivery: "start" | "steer";
  mode: AgentMode;
  agentSessionId?: string;
  turnId?: string;
}

interface IntentContext {
  execution: Execution;
  agentSessionId?: string;
  turnId?: string;
}

interface ToolCall {
  family: "edit" | "shell" | "other";
  ended: boolean;
  failed: boolean;
}

/** The cards of one kind that a turn raised: each is counted once and reported once. */
class Cards {
  /** Card id to the number of questions on it. */
  readonly #asked = new Map<string, number>();
  readonly #pending = new Set<string>();
  #askedCount = 0;
  #resolvedCount = 0;
  total = 0;

  /** False when the limit is reached; nothing then is counted. */
  ask(id: string, size: number): boolean {
    if (this.#askedCount >= AGENT_ANALYTICS_LIMITS.cards) return false;
    this.#askedCount++;
    this.#asked.set(id, size);
    this.#pending.add(id);
    this.total += size;
    return true;
  }

  isPending(id: string): boolean {
    return this.#pending.has(id);
  }

  /** The card's size when its answer is to be reported. */
  resolve(id: string): number | undefined {
    if (!this.#pending.delete(id) || this.#resolvedCount >= AGENT_ANALYTICS_LIMITS.cards) return undefined;
    this.#resolvedCount++;
    return this.#asked.get(id);
  }
}

/** Takes what it needs of the metadata and no more: a turn that never ends would keep the whole request alive. */
interface Turn {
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
  /** Follows the agent's own plan tools. */
  currentMode: AgentMode;
  execution: Execution;
  startedAt: number | null;
  accepted: boolean;
  terminal: TerminalStatus | null;
  plan: PlanDetection | null;
  leftPlan: boolean;
  inputTokens: number;
  outputTokens: number;
  peakContextPercent: number;
  contextWindow: number;
  tools: Map<string, ToolCall>;
  questions: Cards;
  permissions: Cards;
  /** Held until the harness has taken the turn; a refused turn leaves no trace. */
  held: { event: AnalyticsEventName; properties: AnalyticsProperties }[];
  sink: BoundAnalyticsSink;
}

/** Follows every turn and reports what it amounted to: counts, never a word of the conversation. */
export class AgentAnalytics {
  readonly #sink: AnalyticsSink;
  readonly #now: () => number;
  readonly #turns = new Map<string, Turn>();

  constructor(sink: AnalyticsSink, options: { now?: () => number } = {}) {
    this.#sink = sink;
    this.#now = options.now ?? Date.now;
  }

  turnStarted(metadata: TurnAnalyticsMetadata): void {
    if (!this.#turns.has(metadata.turnId) && this.#turns.size >= AGENT_ANALYTICS_LIMITS.activeTurns) return;
    const mode = metadata.mode ?? "build";
    this.#turns.delete(metadata.turnId);
    this.#turns.set(metadata.turnId, {
      turnId: metadata.turnId,
      draftId: metadata.draftId,
      turnIndex: metadata.turnIndex,
      permissionMode: metadata.permissionMode ?? "auto",
      newSession: metadata.newSession ?? !metadata.sessionId,
      intent: metadata.intent,
      skill: skillAnalyticsProperties(metadata.skill, { delivery: "start", mode }),
      sessionId: metadata.sessionId ?? "",
      model: metadata.model ?? "",
      mode,
      currentMode: mode,
      execution: metadata.execution ?? "local",
      startedAt: this.#time(),
      accepted: false,
      terminal: null,
      plan: mode === "plan" ? new PlanDetection() : null,
      leftPlan: false,
      inputTokens: 0,
      outputTokens: 0,
      peakContextPercent: 0,
      contextWindow: 0,
      tools: new Map(),
      questions: new Cards(),
      permissions: new Cards(),
      held: [],
      sink: boundSink(this.#sink),
    });
  }

  turnAccepted(turnId: string, sessionId: string, effectiveModel?: string): void {
    const turn = this.#turns.get(turnId);
    if (!turn) return;
    turn.model = effectiveModel?.trim() || turn.model;
    turn.sessionId = sessionId || turn.sessionId;
    turn.accepted = true;
    const { skill, intent } = turn;
    const identity = turnIdentity(turn);
    if (skill) recordEvent(turn.sink, ANALYTICS_EVENTS.skillInvoked, { ...skill, ...identity });
    captureIntent(intent, intent === "implement-plan" ? identity : intentIdentity(turn), turn.sink);
    for (const { event, properties } of turn.held.splice(0)) {
      recordEvent(turn.sink, event, { ...properties, ...identity });
    }
    this.#finishWhenEnded(turn);
  }

  turnRejected(turnId: string): void {
    this.#turns.delete(turnId);
  }

  sessionAdopted(draftId: string, sessionId: string, turnId: string): void {
    const turn = this.#turns.get(turnId);
    if (turn?.draftId === draftId) turn.sessionId = sessionId;
  }

  /** A skill was steered into a running turn. */
  acceptedSkill(
    skill: SkillInvocationMetadata | null,
    context: SkillContext,
    sink?: BoundAnalyticsSink,
  ): void {
    const properties = skillAnalyticsProperties(skill, context);
    if (!properties) return;
    const turn = context.turnId
      ? this.#turns.get(context.turnId)
      : [...this.#turns.values()].find((candidate) => candidate.sessionId === context.agentSessionId);
    recordEvent(sink ?? turn?.sink ?? boundSink(this.#sink), ANALYTICS_EVENTS.skillInvoked, {
      ...properties,
      ...contextIdentity(context),
      ...(turn && turnIdentity(turn)),
    });
  }

  acceptedIntent(intent: AgentIntent | undefined, context: IntentContext, sink?: BoundAnalyticsSink): void {
    captureIntent(
      intent,
      { execution: context.execution, ...contextIdentity(context) },
      sink ?? boundSink(this.#sink),
    );
  }

  event(key: string, event: AgentEvent, turnId: string): void {
    const turn = this.#turns.get(turnId);
    if (!turn) return;
    if (!turn.sessionId && key !== turn.draftId) turn.sessionId = key;
    switch (event.type) {
      case "assistant-delta":
      case "assistant-message":
        turn.plan?.text("assistant", event.text, {
          ...(event.partId !== undefined && { partId: event.partId }),
          closed: event.type === "assistant-message",
          eligible: !("synthetic" in event && event.synthetic),
        });
        return;
      case "reasoning-delta":
      case "reasoning-message":
        turn.plan?.text("reasoning", event.text, {
          partId: event.partId,
          closed: event.type === "reasoning-message",
          eligible: false,
        });
        return;
      case "usage":
        addUsage(turn, event.usage);
        return;
      case "tool-start":
        if (isShortId(event.callId)) turn.plan?.activity();
        trackTool(turn, event.callId, event.name);
        return;
      case "tool-end":
        if (isShortId(event.callId)) turn.plan?.activity();
        endTool(turn, event.callId, event.name, event.isError);
        return;
      case "question-asked":
        ask(turn, turn.questions, event.request.id, Math.min(event.request.questions.length, 8));
        return;
      case "permission-asked":
        ask(turn, turn.permissions, event.request.id, 1);
        return;
      case "question-resolved": {
        const size = turn.questions.resolve(event.requestID);
        if (size === undefined) return;
        const rejected = "rejected" in event;
        this.#capture(turn, ANALYTICS_EVENTS.questionResolved, {
          decision: rejected ? "rejected" : "answered",
          question_count: size,
          answer_count: rejected ? 0 : answerCount(event.answers, size),
        });
        return;
      }
      case "permission-resolved":
        if (turn.permissions.resolve(event.requestID) === undefined) return;
        this.#capture(turn, ANALYTICS_EVENTS.permissionResolved, { decision: event.reply });
        return;
      case "status":
        if (!(event.status in OUTCOMES) || turn.terminal) return;
        turn.terminal = event.status as TerminalStatus;
        this.#finishWhenEnded(turn);
        return;
      default:
        return;
    }
  }

  /** Turns still running on this machine end with the host. */
  dispose(): void {
    for (const turn of this.#turns.values()) {
      if (!turn.accepted || turn.execution !== "local" || turn.terminal) continue;
      turn.terminal = "cancelled";
      this.#finishWhenEnded(turn);
    }
    this.#turns.clear();
  }

  #capture(turn: Turn, event: AnalyticsEventName, properties: AnalyticsProperties): void {
    const whole = { ...properties, mode: turn.mode };
    if (turn.accepted) recordEvent(turn.sink, event, { ...whole, ...turnIdentity(turn) });
    else if (turn.held.length < AGENT_ANALYTICS_LIMITS.pendingCaptures)
      turn.held.push({ event, properties: whole });
  }

  #finishWhenEnded(turn: Turn): void {
    const { terminal } = turn;
    if (!turn.accepted || !terminal || this.#turns.get(turn.turnId) !== turn) return;
    this.#turns.delete(turn.turnId);
    const tools = [...turn.tools.values()];
    const duration = this.#durationSince(turn.startedAt);
    recordEvent(turn.sink, ANALYTICS_EVENTS.agentTurnCompleted, {
      ...turnIdentity(turn),
      ...(turn.model && { model: turn.model }),
      permission_mode: turn.permissionMode,
      new_session: turn.newSession,
      resumed_session: !turn.newSession,
      outcome: OUTCOMES[terminal],
      duration_ms: duration,
      input_tokens: turn.inputTokens,
      output_tokens: turn.outputTokens,
      total_tokens: turn.inputTokens + turn.outputTokens,
      ...(turn.contextWindow > 0 && {
        max_context_used_percent: Math.round(turn.peakContextPercent * 100) / 100,
        context_window: turn.contextWindow,
      }),
      tool_call_count: tools.length,
      tool_failure_count: tools.filter((tool) => tool.ended && tool.failed).length,
      edit_tool_call_count: tools.filter((tool) => tool.family === "edit" && tool.ended && !tool.failed)
        .length,
      command_count: tools.filter((tool) => tool.family === "shell").length,
      question_count: turn.questions.total,
      permission_count: turn.permissions.total,
    });
    const planned = turn.leftPlan || (turn.currentMode === "plan" && turn.plan?.endsWithAnswer);
    if (turn.mode === "plan" && terminal === "done" && planned) {
      recordEvent(turn.sink, ANALYTICS_EVENTS.planCreated, { ...turnIdentity(turn), duration_ms: duration });
    }
  }

  #time(): number | null {
    try {
      const now = this.#now();
      return Number.isFinite(now) ? now : null;
    } catch {
      return null;
    }
  }

  #durationSince(startedAt: number | null): number {
    const now = this.#time();
    return startedAt === null || now === null ? 0 : counter(now - startedAt);
  }
}

/** Skills that come with the product are named; of all others only a digest leaves the machine. */
function skillAnalyticsProperties(
  skill: SkillInvocationMetadata | null | undefined,
  context: Pick<SkillContext, "delivery" | "mode">,
): AnalyticsProperties | null {
  if (!skill) return null;
  const named = skill.source === "builtin";
  return {
    skill_id: named ? skill.id : createHash("sha256").update(skill.id, "utf8").digest("hex"),
    skill_id_kind: named ? "stable" : "sha256",
    skill_source: skill.source,
    skill_provider: skill.provider,
    skill_scope: skill.scope,
    invocation_form: skill.invocationForm,
    delivery: context.delivery,
    mode: context.mode,
  };
}

function turnIdentity(turn: Turn): AnalyticsProperties {
  return {
    ...(turn.sessionId && { agent_session_id: turn.sessionId }),
    turn_id: turn.turnId,
    mode: turn.mode,
    execution: turn.execution,
    ...(turn.turnIndex !== undefined && { turn_index: turn.turnIndex }),
  };
}

function intentIdentity(turn: Turn): AnalyticsProperties {
  return {
    ...(turn.sessionId && { agent_session_id: turn.sessionId }),
    turn_id: turn.turnId,
    execution: turn.execution,
  };
}

function contextIdentity(context: { agentSessionId?: string; turnId?: string }): AnalyticsProperties {
  return {
    ...(context.agentSessionId && { agent_session_id: context.agentSessionId }),
    ...(context.turnId && { turn_id: context.turnId }),
  };
}

/** The counts of an intent were checked when the page's request was read. */
function captureIntent(
  intent: AgentIntent | undefined,
  identity: AnalyticsProperties,
  sink: BoundAnalyticsSink,
): void {
  if (intent === "implement-plan") {
    recordEvent(sink, ANALYTICS_EVENTS.planImplementationStarted, identity);
    return;
  }
  switch (intent?.kind) {
    case "pull-request-create":
      recordEvent(sink, ANALYTICS_EVENTS.pullRequestCreateRequested, {
        ...identity,
        creation_mode: intent.creationMode,
      });
      return;
    case "pull-request-review-address":
      recordEvent(sink, ANALYTICS_EVENTS.pullRequestReviewAddressRequested, {
        ...identity,
        review_comment_count: intent.reviewCommentCount,
      });
      return;
    case "pull-request-checks-fix":
      recordEvent(sink, ANALYTICS_EVENTS.pullRequestChecksFixRequested, {
        ...identity,
        failed_check_count: intent.failedCheckCount,
        run_count: intent.runCount,
        logs_available: intent.logsAvailable,
      });
      return;
    default:
  }
}

function addUsage(
  turn: Turn,
  usage: { inputTokens: number; outputTokens: number; contextLimit: number },
): void {
  const input = counter(usage.inputTokens);
  const output = counter(usage.outputTokens);
  const limit = counter(usage.contextLimit);
  turn.inputTokens += input;
  turn.outputTokens += output;
  const percent = limit === 0 ? 0 : Math.min(100, ((input + output) / limit) * 100);
  if (percent >= turn.peakContextPercent) {
    turn.peakContextPercent = percent;
    turn.contextWindow = limit;
  }
}

function trackTool(turn: Turn, callId: string, name: string): ToolCall | undefined {
  if (!isTrackable(callId) || turn.tools.has(callId)) return undefined;
  if (turn.tools.size >= AGENT_ANALYTICS_LIMITS.toolCalls) return undefined;
  const call: ToolCall = { family: callFamily(name), ended: false, failed: false };
  turn.tools.set(callId, call);
  return call;
}

function endTool(turn: Turn, callId: string, name: string, failed: boolean): void {
  const call = turn.tools.get(callId) ?? trackTool(turn, callId, name);
  if (!call || call.ended) return;
  call.ended = true;
  call.failed = failed;
  const mode = PLAN_ACTIONS.get(name);
  if (!mode || failed) return;
  turn.currentMode = mode;
  if (mode === "build" && turn.mode === "plan") turn.leftPlan = true;
}

function ask(turn: Turn, cards: Cards, id: string, size: number): void {
  if (!isTrackable(id) || cards.isPending(id)) return;
  turn.plan?.activity();
  if (!cards.ask(id, size)) turn.plan?.saturate();
}

function callFamily(name: string): ToolCall["family"] {
  const folded = name.trim().toLowerCase();
  if (EDIT_TOOLS.has(folded)) return "edit";
  return SHELL_TOOLS.has(folded) ? "shell" : "other";
}

function answerCount(answers: string[][], questions: number): number {
  return answers
    .slice(0, questions)
    .filter((row) =>
      row.slice(0, INTERACTION_LIMITS.optionsPerQuestion).some((answer) => answer.trim() !== ""),
    ).length;
}

function isTrackable(id: string): boolean {
  return id !== "" && boundedUtf8Size(id, INTERACTION_LIMITS.identityBytes) !== null;
}

function counter(value: number): number {
  return Number.isFinite(value) ? Math.max(0, Math.trunc(value)) : 0;
}
