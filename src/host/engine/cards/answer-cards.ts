/*
 * Delivers a person's reply to an open question or permission card, to the waiting child or to the
 * callback that the card carries. Each exported function first offers the reply to the subagent
 * manager, and looks in this engine's own table when no manager took it. Delivery comes before any
 * bookkeeping, so a child that can't be reached leaves the card open and the caller gets an error.
 * Permissions then go further: an answer for the session widens the shared grants and settles
 * matching cards across the engine family, and the decision is recorded.
 */
import type { PermissionReply, QuestionAnswers } from "../../../shared/interactions/interaction-requests.ts";
import { t } from "../../../shared/language/ui-language.ts";
import type { RuleAnswer } from "../../../shared/protocol/agent-events.ts";
import { uiResponse } from "../../harness/child/question-frames.ts";
import type { PermissionAnswerOptions } from "../../runners/session-runner.ts";
import { assertCurrentMemory } from "../memory/project-memory-guard.ts";
import { childGoneQuestion } from "../messages.ts";
import type { Engine } from "../state/engine.ts";
import type { PermissionAsk, QuestionAsk } from "../state/sessions/card-table.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import { beginsNow } from "../state/turns/turn-work.ts";
import { recordAnswer } from "./governance.ts";
import { declinePermission, declineQuestion, permissionResponse } from "./open-cards.ts";

// Passes on the person's answer to a card. A card of a subagent is answered through the manager that runs it.

export async function replyQuestion(
  engine: Engine,
  sessionId: string,
  requestId: string,
  answers: QuestionAnswers,
): Promise<void> {
  const subagents = engine.subagents?.existing();
  if (await subagents?.replyQuestion(sessionId, requestId, answers)) return;
  const { session, ask } = openQuestion(engine, sessionId, requestId);
  assertCurrentMemory(engine, session);
  // A card with a callback is not sent through the child below, so this check is what turns away
  // an answer for a dead child.
  if (!session.child.alive) throw new Error(childGoneQuestion());
  // The callback may throw when the answers don't fit, as the one from askUserQuestion does. The
  // card is still in the table then and can be answered again.
  if (ask.respond) ask.respond(answers);
  else if (ask.method === "host" || !session.child.send(uiResponse(ask.method, ask.request, answers))) {
    // Reached when a host card has no callback to take the answers, or when the child did not
    // accept the frame.
    throw new Error(childGoneQuestion());
  }
  // From here on a second reply to the same id fails with "Question not found."
  session.cards.questions.delete(requestId);
  engine.emit(session.id, { type: "question-resolved", requestID: requestId, answers }, ask.turnId);
}

export async function rejectQuestion(engine: Engine, sessionId: string, requestId: string): Promise<void> {
  const subagents = engine.subagents?.existing();
  if (await subagents?.rejectQuestion(sessionId, requestId)) return;
  const { session } = openQuestion(engine, sessionId, requestId);
  if (!declineQuestion(engine, session, requestId)) throw new Error(childGoneQuestion());
}

export async function replyPermission(
  engine: Engine,
  sessionId: string,
  requestId: string,
  reply: PermissionReply,
  options: PermissionAnswerOptions = {},
): Promise<RuleAnswer | undefined> {
  const subagents = engine.subagents?.existing();
  const routed = await subagents?.replyPermission(sessionId, requestId, reply, options);
  // The manager wraps its result in an object, so a handled reply whose result is undefined still
  // differs from a reply that it did not take.
  if (routed) return routed.result;
  const { session, ask } = openPermission(engine, sessionId, requestId);
  assertCurrentMemory(engine, session);
  if (!session.child.alive) throw new Error(childGoneQuestion());
  beginsNow(session.run?.openSteps.values());
  if (reply === "reject") return reject(engine, session, ask, options);
  if (!allow(engine, session, ask, reply)) throw new Error(childGoneQuestion());
  // Under always-ask, "session" counts for this one card: no grant is kept and no other card is
  // settled.
  if (reply === "session" && session.permissionMode !== "always-ask") {
    session.grants.add(ask.request.grantKey);
    // The answered card has already left the table, so it can't be matched and answered a second
    // time.
    allowAlike(engine, session, ask);
  }
  // Records the card that the person answered, once; the alike cards settled above add no record
  // of their own.
  return recordAnswer(engine.governor, session.id, ask, "allow", options);
}

/** False when the answer can't be delivered to the child: then the card stays. */
function allow(engine: Engine, session: LiveSession, ask: PermissionAsk, reply: PermissionReply): boolean {
  const { id } = ask.request;
  if (!ask.respond && !session.child.send(permissionResponse(ask, true))) return false;
  // Removed before the callback and the event, so whatever they set off no longer finds the card
  // open.
  session.cards.permissions.delete(id);
  ask.respond?.(true);
  engine.emit(session.id, { type: "permission-resolved", requestID: id, reply }, ask.turnId);
  return true;
}

/** Answers the open cards, subagents' included, that ask for the same as what was just allowed for the session. */
function allowAlike(
  { family }: Engine,
  { grants, mode, permissionMode }: LiveSession,
  { request }: PermissionAsk,
) {
  for (const engine of family) {
    for (const session of engine.table.all()) {
      // Grants are compared by identity: sessions holding the very same set share the permission.
      // Both modes must match too, so that an answer given in an ordinary session doesn't settle a
      // card of one in plan mode.
      if (session.grants !== grants || session.mode !== mode || session.permissionMode !== permissionMode)
        continue;
      const alike = [...session.cards.permissions.values()].filter(
        (ask) => ask.request.grantKey === request.grantKey,
      );
      // A false result is ignored: that card stays open and the remaining ones are still answered.
      for (const ask of alike) allow(engine, session, ask, "session");
    }
  }
}

export async function rejectPermission(
  engine: Engine,
  sessionId: string,
  requestId: string,
  options: PermissionAnswerOptions = {},
): Promise<RuleAnswer | undefined> {
  const subagents = engine.subagents?.existing();
  const routed = await subagents?.rejectPermission(sessionId, requestId, options);
  if (routed) return routed.result;
  const { session, ask } = openPermission(engine, sessionId, requestId);
  beginsNow(session.run?.openSteps.values());
  return reject(engine, session, ask, options);
}

function reject(
  engine: Engine,
  session: LiveSession,
  ask: PermissionAsk,
  options: PermissionAnswerOptions,
): RuleAnswer | undefined {
  const isDelivered = declinePermission(engine, session, ask.request.id, { byPerson: true });
  // Thrown before recording, so a refusal that did not get through leaves no record.
  if (!isDelivered) throw new Error(childGoneQuestion());
  return recordAnswer(engine.governor, session.id, ask, "deny", options);
}

function openQuestion(
  engine: Engine,
  sessionId: string,
  requestId: string,
): { session: LiveSession; ask: QuestionAsk } {
  const session = engine.table.current(sessionId);
  const ask = session?.cards.questions.get(requestId);
  if (session && ask) return { session, ask };
  throw new Error(t("Pergunta não encontrada.", "Question not found."));
}

function openPermission(
  engine: Engine,
  sessionId: string,
  requestId: string,
): { session: LiveSession; ask: PermissionAsk } {
  const session = engine.table.current(sessionId);
  const ask = session?.cards.permissions.get(requestId);
  if (session && ask) return { session, ask };
  throw new Error(t("Permissão não encontrada.", "Permission not found."));
}
