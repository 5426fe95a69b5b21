/*
 * Keeps one record for each turn under way, gathers counts and signs of a plan from the agent's
 * event stream, and reports a summary at the end. turnStarted creates the record, `event` fills
 * it, and the summary goes out once the turn is both accepted and ended, in whichever order that
 * happens. Card results that arrive before acceptance wait in the record and are sent with the
 * turn's identity afterwards; a rejection drops them. Finishing removes the record, so later
 * events with that turn id have no effect.
 */
import { INTERACTION_LIMITS } from "../../shared/interactions/interaction-requests.ts";
import type { SkillInvocationMetadata } from "../../shared/prompts/skill-envelope.ts";
import type { AgentEvent, AgentIntent } from "../../shared/protocol/agent-events.ts";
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
import { answerCount } from "./turns/cards.ts";
import { captureIntent, skillAnalyticsProperties } from "./turns/invocations.ts";
import { isShortId } from "./turns/plan-detection.ts";
import {
  addUsage,
  ask,
  counter,
  type Execution,
  endTool,
  intentIdentity,
  newTurn,
  type TerminalStatus,
  type Turn,
  type TurnAnalyticsMetadata,
  turnIdentity,
} from "./turns/turn.ts";

const MAX_TURNS = 64;
/**
 * The limit holds for each turn; card results beyond it are dropped while the turn waits for
 * acceptance.
 */
const MAX_HELD = 2 * INTERACTION_LIMITS.pendingRequestCount;
/**
 * The keys also decide which statuses end a turn: `event` ignores a status that is not listed
 * here.
 */
const OUTCOMES = { done: "completed", error: "failed", cancelled: "cancelled" } as const;

/**
 * Without a turnId, the turn is looked up by agentSessionId.
 */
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

/** Follows every turn and reports what it amounted to: counts, never a word of the conversation. */
export class AgentAnalytics {
  readonly #sink: AnalyticsSink;
  readonly #now: () => number;
  /**
   * Keyed by turn id. An entry leaves when its turn finishes, is rejected or is replaced, or when
   * the host is disposed.
   */
  readonly #turns = new Map<string, Turn>();

  constructor(sink: AnalyticsSink, options: { now?: () => number } = {}) {
    this.#sink = sink;
    this.#now = options.now ?? Date.now;
  }

  turnStarted(metadata: TurnAnalyticsMetadata): void {
    // A known id passes even when the map is full, because it replaces its own entry and adds
    // none.
    if (!this.#turns.has(metadata.turnId) && this.#turns.size >= MAX_TURNS) return;
    // Deleting first moves the id to the end of the map's order, which acceptedSkill follows when
    // it searches by session.
    this.#turns.delete(metadata.turnId);
    // The sink is bound at the start, so what is reported of this turn later still belongs to the
    // account of that moment.
    this.#turns.set(metadata.turnId, newTurn(metadata, this.#time(), boundSink(this.#sink)));
  }

  turnAccepted(turnId: string, sessionId: string, effectiveModel?: string): void {
    const turn = this.#turns.get(turnId);
    if (!turn) return;
    // A missing or blank name keeps the model that the turn already has.
    turn.model = effectiveModel?.trim() || turn.model;
    turn.sessionId = sessionId || turn.sessionId;
    turn.accepted = true;
    const { skill, intent } = turn;
    // Must come after the session id is set, since the identity carries it.
    const identity = turnIdentity(turn);
    if (skill) recordEvent(turn.sink, ANALYTICS_EVENTS.skillInvoked, { ...skill, ...identity });
    captureIntent(intent, intent === "implement-plan" ? identity : intentIdentity(turn), turn.sink);
    // splice empties the list while handing it over, so a second acceptance cannot send the same
    // cards again. The identity is spread last and wins over equal keys.
    for (const { event, properties } of turn.held.splice(0)) {
      recordEvent(turn.sink, event, { ...properties, ...identity });
    }
    // The final status may have arrived before the acceptance; then the summary is due now.
    this.#finishWhenEnded(turn);
  }

  turnRejected(turnId: string): void {
    this.#turns.delete(turnId);
  }

  sessionAdopted(draftId: string, sessionId: string, turnId: string): void {
    const turn = this.#turns.get(turnId);
    // The draft must match too, so a turn id paired with another draft leaves the turn unchanged.
    if (turn?.draftId === draftId) turn.sessionId = sessionId;
  }

  /** Notes a skill that was added to a running turn. */
  acceptedSkill(
    skill: SkillInvocationMetadata | null,
    context: SkillContext,
    sink?: BoundAnalyticsSink,
  ): void {
    const properties = skillAnalyticsProperties(skill, context);
    if (!properties) return;
    // A given turnId that is unknown does not fall back to the session; the skill is then reported
    // with the context's ids alone.
    const turn = context.turnId
      ? this.#turns.get(context.turnId)
      : [...this.#turns.values()].find((candidate) => candidate.sessionId === context.agentSessionId);
    // The caller's sink comes first, then the one bound when the turn started, and a newly bound
    // one last. Later spreads win, so a known turn overrides the context.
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
    // The key is the draft id until a session exists. The first other key becomes the session id,
    // and one already set is kept.
    if (!turn.sessionId && key !== turn.draftId) turn.sessionId = key;
    switch (event.type) {
      case "assistant-delta":
      case "assistant-message":
        // A delta leaves its part open and a whole message closes it. Synthetic text cannot count
        // as the answer of a plan.
        turn.plan?.text("assistant", event.text, {
          ...(event.partId !== undefined && { partId: event.partId }),
          closed: event.type === "assistant-message",
          eligible: !("synthetic" in event && event.synthetic),
        });
        return;
      case "reasoning-delta":
      case "reasoning-message":
        // Thoughts are passed on although they are not eligible, because a thought after the
        // answer means that the turn no longer ends with it.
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
        turn.tools.start(event.callId, event.name);
        return;
      case "tool-end":
        if (isShortId(event.callId)) turn.plan?.activity();
        // The name is passed again because an end can arrive without its start and is counted all
        // the same.
        endTool(turn, event.callId, event.name, event.isError);
        return;
      case "question-asked":
        // The size is capped at 8 and comes back from `resolve` as question_count, so a request
        // with ten questions is reported as eight.
        ask(turn, turn.questions, event.request.id, Math.min(event.request.questions.length, 8));
        return;
      case "permission-asked":
        ask(turn, turn.permissions, event.request.id, 1);
        return;
      case "question-resolved": {
        // Undefined means that no such request is open, as with a second result for the same id.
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
        // The first final status stands: an error after "done" does not change the outcome.
        if (!(event.status in OUTCOMES) || turn.terminal) return;
        turn.terminal = event.status as TerminalStatus;
        this.#finishWhenEnded(turn);
        return;
      default:
        return;
    }
  }

  /** Reports turns that still run on this machine as cancelled: they end with the host. */
  dispose(): void {
    // Turns that were not accepted or that run in the cloud are skipped here and then cleared
    // without a report. Removing the current entry during the loop is allowed for a Map.
    for (const turn of this.#turns.values()) {
      if (!turn.accepted || turn.execution !== "local" || turn.terminal) continue;
      turn.terminal = "cancelled";
      this.#finishWhenEnded(turn);
    }
    this.#turns.clear();
  }

  #capture(turn: Turn, event: AnalyticsEventName, properties: AnalyticsProperties): void {
    // The mode is stored with the properties at once, so a held result keeps the mode of the
    // moment it came in.
    const whole = { ...properties, mode: turn.mode };
    if (turn.accepted) recordEvent(turn.sink, event, { ...whole, ...turnIdentity(turn) });
    else if (turn.held.length < MAX_HELD) turn.held.push({ event, properties: whole });
  }

  #finishWhenEnded(turn: Turn): void {
    const { terminal } = turn;
    // Comparing the object and not just the id keeps a replaced or already finished turn from
    // being reported.
    if (!turn.accepted || !terminal || this.#turns.get(turn.turnId) !== turn) return;
    this.#turns.delete(turn.turnId);
    // Read once, so that the summary and the plan event show the same duration.
    const duration = this.#durationSince(turn.startedAt);
    // Percentages keep two decimals: 33.3333 becomes 3333 and then 33.33. Without a known context
    // window both context fields are left out, which avoids a misleading zero.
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
      ...turn.tools.counts(),
      question_count: turn.questions.total,
      permission_count: turn.permissions.total,
    });
    const planned = turn.leftPlan || (turn.currentMode === "plan" && turn.plan?.endsWithAnswer);
    // A plan needs a turn that ended as "done"; a failed or cancelled one yields none, even if its
    // text ends with an answer.
    if (turn.mode === "plan" && terminal === "done" && planned) {
      recordEvent(turn.sink, ANALYTICS_EVENTS.planCreated, { ...turnIdentity(turn), duration_ms: duration });
    }
  }

  /**
   * Null stands for a clock that throws or gives no finite number, so a broken clock does not
   * prevent a report.
   */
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
    // If either time is unknown the duration is 0.
    return startedAt === null || now === null ? 0 : counter(now - startedAt);
  }
}

function contextIdentity(context: { agentSessionId?: string; turnId?: string }): AnalyticsProperties {
  return {
    ...(context.agentSessionId && { agent_session_id: context.agentSessionId }),
    ...(context.turnId && { turn_id: context.turnId }),
  };
}
