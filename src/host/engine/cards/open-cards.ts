import type { PermissionReply, QuestionAnswers } from "../../../shared/interactions/interaction-requests.ts";
import { t } from "../../../shared/language/ui-language.ts";
import type { RuleAnswer } from "../../../shared/protocol/agent-events.ts";
import type { JsonRecord } from "../../../shared/text/json-values.ts";
import type { PermissionAnswerOptions } from "../../harness/agent-harness.ts";
import { uiCancel, uiResponse } from "../../harness/history/question-card.ts";
import type { PermissionGovernor } from "../../permissions/governor.ts";
import type { MemoryGuard } from "../memory/project-memory-guard.ts";
import { childGoneQuestion } from "../messages.ts";
import type { PermissionAsk, QuestionAsk } from "../state/card-table.ts";
import type { LiveSession } from "../state/live-session.ts";
import type { SessionTable } from "../state/session-table.ts";
import type { SubagentAccess } from "../state/subagent-access.ts";
import type { TurnControl } from "../state/turn-control.ts";
import type { TurnRun } from "../state/turn-run.ts";
import { type Emit, noteOutput } from "../stream/emit.ts";
import { recordAnswer } from "./governance.ts";

export interface CardNeeds {
  emit: Emit;
  table: SessionTable;
  control: Pick<TurnControl, "stopChild">;
  memory: Pick<MemoryGuard, "assertCurrent">;
  governor: PermissionGovernor | undefined;
  subagents: SubagentAccess | undefined;
}

/** The cards that wait for a person: each is announced once and resolved once. */
export class OpenCards {
  readonly #needs: CardNeeds;

  constructor(needs: CardNeeds) {
    this.#needs = needs;
  }

  showQuestion(session: LiveSession, run: TurnRun, ask: QuestionAsk): void {
    session.cards.questions.set(ask.request.id, ask);
    noteOutput(run, "tool");
    this.#needs.emit(session.id, { type: "question-asked", request: ask.request }, run.turnId);
  }

  /** Without a turn the card belongs to an app's view. */
  showPermission(session: LiveSession, run: TurnRun | undefined, ask: PermissionAsk): void {
    session.cards.permissions.set(ask.request.id, ask);
    if (run) noteOutput(run, "tool");
    const { request, offer } = ask;
    this.#needs.emit(session.id, { type: "permission-asked", request, ...(offer && { offer }) }, run?.turnId);
  }

  /** Releases a card as refused; false when it stays open, since its child didn't get to know. */
  declineQuestion(session: LiveSession, requestId: string): boolean {
    const { questions } = session.cards;
    const ask = questions.get(requestId);
    if (!ask) return false;
    if (ask.respond) ask.respond();
    else if (!this.#refuse(session, uiCancel(requestId))) return questions.get(requestId) !== ask;
    // A child that had to be stopped may have ended the turn, and the turn its cards.
    if (questions.get(requestId) !== ask) return true;
    questions.delete(requestId);
    this.#needs.emit(
      session.id,
      { type: "question-resolved", requestID: requestId, rejected: true },
      ask.turnId,
    );
    return true;
  }

  declinePermission(session: LiveSession, requestId: string): boolean {
    const { permissions } = session.cards;
    const ask = permissions.get(requestId);
    if (!ask) return false;
    if (ask.respond) ask.respond(false);
    else if (!this.#refuse(session, permissionResponse(ask, false)))
      return permissions.get(requestId) !== ask;
    if (permissions.get(requestId) !== ask) return true;
    permissions.delete(requestId);
    const event = { type: "permission-resolved", requestID: requestId, reply: "reject" } as const;
    this.#needs.emit(session.id, event, ask.turnId);
    return true;
  }

  /** `keepViews` leaves the cards that outlive a turn. */
  declineAll(session: LiveSession, { keepViews = false } = {}): void {
    if (session.cards.empty) return;
    for (const id of [...session.cards.questions.keys()]) this.declineQuestion(session, id);
    for (const [id, { lifetime }] of [...session.cards.permissions]) {
      if (!(keepViews && lifetime === "view")) this.declinePermission(session, id);
    }
  }

  async replyQuestion(sessionId: string, requestId: string, answers: QuestionAnswers): Promise<void> {
    const subagents = this.#needs.subagents?.existing();
    if (await subagents?.replyQuestion(sessionId, requestId, answers)) return;
    const { session, ask } = this.#question(sessionId, requestId);
    this.#needs.memory.assertCurrent(session);
    if (!session.child.alive) throw new Error(childGoneQuestion());
    if (ask.respond) ask.respond(answers);
    else if (ask.method === "host" || !session.child.send(uiResponse(ask.method, ask.request, answers))) {
      throw new Error(childGoneQuestion());
    }
    session.cards.questions.delete(requestId);
    this.#needs.emit(session.id, { type: "question-resolved", requestID: requestId, answers }, ask.turnId);
  }

  async rejectQuestion(sessionId: string, requestId: string): Promise<void> {
    const subagents = this.#needs.subagents?.existing();
    if (await subagents?.rejectQuestion(sessionId, requestId)) return;
    const { session } = this.#question(sessionId, requestId);
    if (!this.declineQuestion(session, requestId)) throw new Error(childGoneQuestion());
  }

  async replyPermission(
    sessionId: string,
    requestId: string,
    reply: PermissionReply,
    options: PermissionAnswerOptions = {},
  ): Promise<RuleAnswer | undefined> {
    const subagents = this.#needs.subagents?.existing();
    const routed = await subagents?.replyPermission(sessionId, requestId, reply, options);
    if (routed) return routed.result;
    const { session, ask } = this.#permission(sessionId, requestId);
    this.#needs.memory.assertCurrent(session);
    if (!session.child.alive) throw new Error(childGoneQuestion());
    if (reply === "reject") return this.#reject(session, ask, options);
    if (!ask.respond && !session.child.send(permissionResponse(ask, true)))
      throw new Error(childGoneQuestion());
    session.cards.permissions.delete(requestId);
    ask.respond?.(true);
    if (reply === "session" && session.permissionMode !== "always-ask")
      session.grants.add(ask.request.grantKey);
    this.#needs.emit(session.id, { type: "permission-resolved", requestID: requestId, reply }, ask.turnId);
    return recordAnswer(this.#needs.governor, session.id, ask, "allow", options);
  }

  async rejectPermission(
    sessionId: string,
    requestId: string,
    options: PermissionAnswerOptions = {},
  ): Promise<RuleAnswer | undefined> {
    const subagents = this.#needs.subagents?.existing();
    const routed = await subagents?.rejectPermission(sessionId, requestId, options);
    if (routed) return routed.result;
    const { session, ask } = this.#permission(sessionId, requestId);
    return this.#reject(session, ask, options);
  }

  #reject(
    session: LiveSession,
    ask: PermissionAsk,
    options: PermissionAnswerOptions,
  ): RuleAnswer | undefined {
    if (!this.declinePermission(session, ask.request.id)) throw new Error(childGoneQuestion());
    return recordAnswer(this.#needs.governor, session.id, ask, "deny", options);
  }

  /** Whether the child knows of the refusal, or can't miss it any more. */
  #refuse({ child }: LiveSession, frame: JsonRecord): boolean {
    if (!child.alive || child.send(frame)) return true;
    this.#needs.control.stopChild(child);
    return !child.alive;
  }

  #question(sessionId: string, requestId: string): { session: LiveSession; ask: QuestionAsk } {
    const session = this.#needs.table.current(sessionId);
    const ask = session?.cards.questions.get(requestId);
    if (session && ask) return { session, ask };
    throw new Error(t("Pergunta não encontrada.", "Question not found."));
  }

  #permission(sessionId: string, requestId: string): { session: LiveSession; ask: PermissionAsk } {
    const session = this.#needs.table.current(sessionId);
    const ask = session?.cards.permissions.get(requestId);
    if (session && ask) return { session, ask };
    throw new Error(t("Permissão não encontrada.", "Permission not found."));
  }
}

/** The answer to the child's own approval request; a choice without a clear option is cancelled. */
export function permissionResponse(ask: PermissionAsk, approved: boolean): JsonRecord {
  const { id } = ask.request;
  if (ask.method === "confirm") return { type: "extension_ui_response", id, confirmed: approved };
  const value = approved ? ask.approveValue : ask.denyValue;
  return value === undefined ? uiCancel(id) : { type: "extension_ui_response", id, value };
}
