/*
 * Checks requests to start, steer, branch, rewind and cancel turns and passes them to the agent
 * service, along with the answers to its questions and permission requests. Starts from the page,
 * from background results and from the scheduler each build their options, take an id from the
 * shared sequence and meet in `#admit`, which reports the outcome to analytics. Steering and
 * branching bypass `#admit` and record their own events. Work that undoes a turn is also tracked,
 * so that a shutdown can wait for it through `undone`.
 */
import { t } from "../../shared/language/ui-language.ts";
import type { AnswerOf, Requests } from "../../shared/protocol/requests.ts";
import { required } from "../../shared/protocol/required-param.ts";
import { normalizePermissionMode } from "../../shared/settings/permission-modes.ts";
import type { PermissionMode } from "../../shared/settings/settings.ts";
import { asString, type JsonRecord, str } from "../../shared/text/json-values.ts";
import type { AgentAnalytics } from "../analytics/agent-turns.ts";
import { ANALYTICS_EVENTS, type BoundAnalyticsSink, boundSink, recordEvent } from "../analytics/events.ts";
import type { TurnAnalyticsMetadata } from "../analytics/turns/turn.ts";
import { PendingWork } from "../engine/state/pending-work.ts";
import type { AgentStartOptions, AgentStartResult, ContinuationPolicy } from "../runners/session-runner.ts";
import { OwnTurnError } from "../runners/turn-errors.ts";
import { withPresentPlaces } from "../sessions/attachments/attachment-store.ts";
import { getEntry } from "../sessions/registry-store.ts";
import type { BridgeServices } from "./bridge-services.ts";
import { prepareProjectlessStart } from "./folderless-start.ts";
import {
  agentIntent,
  answers,
  executionForSession,
  gitPrep,
  literalIntent,
  opaqueRequired,
  permissionPromotion,
  permissionReply,
  rejectCloudSubagents,
  requiredFolder,
  scheduledWorkspaceIdentity,
  turnIndex,
} from "./request-params.ts";

/**
 * `runId` also serves as the draft id of the turn. With a `sessionId`, `cwd` has to be the folder
 * of that session, or the run is refused.
 */
export interface ScheduledRunInput {
  runId: string;
  /** The session to continue. */
  sessionId?: string;
  prompt: string;
  cwd: string;
  model?: string;
  permissionMode?: PermissionMode;
  /** The text is not the person's own, so an "@name" in it calls no subagent. */
  literal?: boolean;
}

/** Admits turns from the page, from background results and from the scheduler, each with its own id. */
export class TurnAdmission {
  readonly #services: BridgeServices;
  readonly #analytics: AgentAnalytics;
  readonly #namespace: string;
  /**
   * Holds the rewinds and restores that are under way, by session. Only `#undo` adds to it.
   */
  readonly #undoing = new PendingWork();
  #sequence = 0;

  constructor(services: BridgeServices, analytics: AgentAnalytics, namespace: string) {
    this.#services = services;
    this.#analytics = analytics;
    this.#namespace = namespace;
  }

  requests() {
    const { agent } = this.#services;
    const session = (params: JsonRecord) => opaqueRequired(params.sessionId, "sessionId");
    // Both ids are needed to find a question or permission request; the pair is spread as the
    // first two arguments of the agent's methods.
    const card = (params: JsonRecord) =>
      [session(params), opaqueRequired(params.requestID, "requestID")] as const;
    return {
      "agent/start": (params: JsonRecord) => this.#start(prepareProjectlessStart(params)),
      "agent/steer": (params: JsonRecord) => this.#steer(params),
      "agent/branch": (params: JsonRecord) => this.#branch(params),
      "agent/rewind": (params: JsonRecord) => this.#undo(params, this.#rewind(params)),
      "checkpoint/changed": async (params: JsonRecord) => ({
        files: await agent.changedFiles(session(params)),
      }),
      "checkpoint/preview": (params: JsonRecord) =>
        agent.planTurnRestore(session(params), turnIndex(params.turnIndex)),
      "checkpoint/restore": (params: JsonRecord) =>
        this.#undo(
          params,
          agent.restoreTurn(session(params), turnIndex(params.turnIndex), asString(params.asOf) ?? undefined),
        ),
      "agent/cancel": async (params: JsonRecord) => {
        await agent.cancel(session(params));
        return {};
      },
      "agent/compact": (params: JsonRecord) => agent.compact(session(params)),
      "question/reply": async (params: JsonRecord) => {
        await agent.replyQuestion(...card(params), answers(params.answers));
        return {};
      },
      "question/reject": async (params: JsonRecord) => {
        await agent.rejectQuestion(...card(params));
        return {};
      },
      "permission/reply": async (params: JsonRecord) =>
        (await agent.replyPermission(
          ...card(params),
          permissionReply(params.reply),
          permissionPromotion(params.promote),
        )) ?? {},
      "permission/reject": async (params: JsonRecord) =>
        (await agent.rejectPermission(...card(params), permissionPromotion(params.promote))) ?? {},
    } satisfies Requests;
  }

  /** Settles when no request is being undone: an end in the middle would leave half of its files as they were. */
  undone(): Promise<void> {
    return this.#undoing.allSettled();
  }

  /**
   * The work is already running when it gets here. Tracking doesn't change it: the caller receives
   * the same promise, with its result or its error.
   */
  #undo<Result>({ sessionId }: JsonRecord, work: Promise<Result>): Promise<Result> {
    this.#undoing.track(str(sessionId), work);
    return work;
  }

  /** Starts a turn for a background result. */
  async continuation(
    sessionId: string,
    prompt: string,
    policy: ContinuationPolicy,
  ): Promise<{ accepted: boolean; turnId?: string }> {
    const entry = getEntry(sessionId);
    // A session that is gone or runs in the cloud can't be continued here. The refusal comes
    // before an id is taken, so the answer has no `turnId`.
    if (!entry || entry.harness === "vorq-cloud") return { accepted: false };
    // The draft id equals the session id, because this continues a session and doesn't open one.
    // Optional fields are spread in only when the policy sets them, so absent ones don't appear as
    // undefined.
    const options: AgentStartOptions = {
      draftId: sessionId,
      turnId: this.#nextTurnId(),
      cwd: entry.cwd,
      prompt,
      sessionId,
      ...(policy.model && { model: policy.model }),
      mode: policy.mode,
      permissionMode: policy.permissionMode,
      ...(policy.scheduledRunId && { scheduledRunId: policy.scheduledRunId }),
    };
    const { accepted } = await this.#admit(options, { newSession: false, execution: "local" });
    // Only an explicit false counts as a refusal; a result without `accepted` was accepted. The
    // turn's id is returned in either case.
    return { accepted: accepted !== false, turnId: options.turnId };
  }

  /**
   * Runs in a fixed order: check the input, take an id, let the caller record it, check the target
   * again, then start. The caller thus knows the turn's id before the agent can report anything
   * about it.
   */
  async startScheduledRun(input: ScheduledRunInput, onTurn: (turnId: string) => unknown) {
    const runId = opaqueRequired(input.runId, "runId");
    const sessionId =
      input.sessionId === undefined ? undefined : opaqueRequired(input.sessionId, "sessionId");
    const prompt = required(input.prompt, "prompt");
    const cwd = requiredFolder(input.cwd, "cwd");
    assertScheduledTarget(sessionId, cwd);
    const turnId = this.#nextTurnId();
    // If the caller fails to record the turn, the rejection ends the run here and nothing is
    // started. The number of the id is then used up, which leaves a harmless gap.
    await onTurn(turnId);
    // Checked again, since the session may have been deleted or moved while the run was recorded.
    assertScheduledTarget(sessionId, cwd);
    const result = await this.#admit(
      {
        draftId: runId,
        turnId,
        cwd,
        prompt,
        ...(sessionId !== undefined && { sessionId }),
        ...(input.model && { model: input.model }),
        permissionMode: normalizePermissionMode(input.permissionMode),
        scheduledRunId: runId,
        ...(input.literal && { literal: true }),
      },
      { newSession: sessionId === undefined, execution: "local" },
    );
    return { sessionId: result.sessionId, turnId, accepted: result.accepted !== false };
  }

  async cancelScheduledRun(sessionId: string, turnId: string): Promise<boolean> {
    return this.#services.agent.cancelScheduledRun(
      opaqueRequired(sessionId, "sessionId"),
      opaqueRequired(turnId, "turnId"),
    );
  }

  /**
   * Everything that can be refused on its face is checked before `#admit`, so a malformed request
   * leaves no started turn in the analytics.
   */
  async #start(params: JsonRecord): Promise<AnswerOf<"agent/start">> {
    const git = gitPrep(params.git);
    const intent = agentIntent(params.intent);
    const sessionId =
      params.sessionId === undefined ? undefined : opaqueRequired(params.sessionId, "sessionId");
    const prompt = withPresentPlaces(str(params.prompt));
    rejectCloudSubagents(sessionId, prompt);
    const draftId = opaqueRequired(params.draftId, "draftId");
    // An empty model is left out of the options like a missing one, since the spread below tests
    // for truth.
    const model = asString(params.model);
    const options: AgentStartOptions = {
      draftId,
      turnId: this.#nextTurnId(),
      cwd: str(params.cwd),
      prompt,
      ...(sessionId !== undefined && { sessionId }),
      ...(model && { model }),
      ...(git && { git }),
      ...(literalIntent(intent) && { literal: true }),
      ...(params.mode === "plan" && { mode: "plan" }),
      ...(params.turnIndex !== undefined && { turnIndex: turnIndex(params.turnIndex) }),
      permissionMode: normalizePermissionMode(params.permissionMode),
    };
    try {
      // A session counts as continued only if the draft bears its id: draft "s1" with session "s1"
      // is not new, while draft "d1" with session "s1" is. The skill token is consumed here, after
      // the checks above, so a request that they refuse doesn't use it.
      const result = await this.#admit(options, {
        ...(intent && { intent }),
        newSession: sessionId === undefined || draftId !== sessionId,
        execution: executionForSession(sessionId),
        skill: this.#services.skills.consume(params.skillToken, prompt),
      });
      return { sessionId: result.sessionId };
    } catch (error) {
      // For an existing session this error becomes an ordinary answer, which tells the page that
      // the session is at work. Without a session id there is nothing to point the page to, so the
      // error goes on. `#admit` has already recorded the rejection.
      if (sessionId === undefined || !(error instanceof OwnTurnError)) throw error;
      return { sessionId, isAtWork: true };
    }
  }

  /**
   * Adds a prompt to a session through `agent.steer`. It takes no turn id and reports no started
   * turn; analytics only learns of an accepted skill or intent.
   */
  async #steer(params: JsonRecord): Promise<{ accepted: boolean }> {
    const { agent, skills } = this.#services;
    const prompt = withPresentPlaces(required(params.prompt, "prompt"));
    const mode = params.mode === "plan" ? "plan" : "build";
    const sessionId = opaqueRequired(params.sessionId, "sessionId");
    const intent = agentIntent(params.intent);
    rejectCloudSubagents(sessionId, prompt);
    const skill = skills.consume(params.skillToken, prompt);
    const analytics = boundSink(this.#services.analytics);
    const execution = executionForSession(sessionId);
    // The agent is told of "plan" alone, with undefined for the usual mode, whereas analytics
    // below gets "build" by name.
    const { accepted } = await agent.steer(sessionId, prompt, {
      mode: mode === "plan" ? mode : undefined,
      permissionMode: normalizePermissionMode(params.permissionMode),
      turnIndex: params.turnIndex === undefined ? undefined : turnIndex(params.turnIndex),
      ...(literalIntent(intent) && { literal: true }),
    });
    if (accepted !== false) {
      this.#analytics.acceptedSkill(skill, { delivery: "steer", mode, agentSessionId: sessionId }, analytics);
      this.#analytics.acceptedIntent(intent, { agentSessionId: sessionId, execution }, analytics);
    }
    return { accepted };
  }

  async #branch(params: JsonRecord) {
    const sessionId = opaqueRequired(params.sessionId, "sessionId");
    const index = turnIndex(params.turnIndex);
    const analytics = boundSink(this.#services.analytics);
    const result = await this.#services.agent.branch(sessionId, index, params.keepSource === true);
    recordBranch(analytics, result.sessionId, index);
    return result;
  }

  async #rewind(params: JsonRecord) {
    const sessionId = opaqueRequired(params.sessionId, "sessionId");
    const index = turnIndex(params.turnIndex);
    const analytics = boundSink(this.#services.analytics);
    const result = await this.#services.agent.rewindTurn(
      sessionId,
      index,
      params.restoreFiles === true,
      asString(params.asOf) ?? undefined,
    );
    // A rewind may stay within its session. It counts as a branch only when the result says that
    // it forked and names the session.
    if (result.forked && result.sessionId) recordBranch(analytics, result.sessionId, index);
    return result;
  }

  /**
   * The one place where turns are started. Analytics hears of the start first and then of either
   * acceptance or rejection, so a started turn doesn't stay open there when the agent refuses or
   * throws.
   */
  async #admit(
    options: AgentStartOptions,
    metadata: Pick<TurnAnalyticsMetadata, "intent" | "newSession" | "execution" | "skill">,
  ): Promise<AgentStartResult> {
    const { turnId } = options;
    this.#analytics.turnStarted({ ...options, ...metadata });
    try {
      const result = await this.#services.agent.start(options);
      if (result.accepted === false) this.#analytics.turnRejected(turnId);
      else this.#analytics.turnAccepted(turnId, result.sessionId, result.model);
      return result;
    } catch (error) {
      this.#analytics.turnRejected(turnId);
      // Passed on unchanged, because `#start` looks at the class of the error.
      throw error;
    }
  }

  /**
   * Counts from 1: the namespace "a" gives "vorq-host-turn-a-1", then "vorq-host-turn-a-2". Two
   * instances need different namespaces, or their ids would coincide.
   */
  #nextTurnId(): string {
    return `vorq-host-turn-${this.#namespace}-${++this.#sequence}`;
  }
}

function recordBranch(analytics: BoundAnalyticsSink, sessionId: string, index: number): void {
  recordEvent(analytics, ANALYTICS_EVENTS.sessionBranched, {
    agent_session_id: sessionId,
    turn_index: index,
  });
}

/**
 * Throws unless a scheduled run may continue the given session. A run that opens a new session has
 * no target to check.
 */
function assertScheduledTarget(sessionId: string | undefined, cwd: string): void {
  if (sessionId === undefined) return;
  const entry = getEntry(sessionId);
  // Any harness rules a session out here, which is stricter than `continuation`, where only the
  // cloud's does. Sessions of subagents are refused too.
  if (!entry || entry.subagent || entry.harness) {
    throw new Error(
      t(
        "A conversa agendada não está disponível localmente.",
        "The scheduled conversation is unavailable locally.",
      ),
    );
  }
  // Both folders go through the same function and the results are compared, not the paths as
  // written.
  if (scheduledWorkspaceIdentity(entry.cwd) !== scheduledWorkspaceIdentity(cwd)) {
    throw new Error(
      t("A pasta da conversa agendada mudou.", "The scheduled conversation working directory has changed."),
    );
  }
}
