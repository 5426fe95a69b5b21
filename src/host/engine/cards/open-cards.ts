import type { JsonRecord } from "../../../shared/text/json-values.ts";
import { uiCancel } from "../../harness/child/question-frames.ts";
import { stopChild } from "../children/child-exit.ts";
import { keepRefusal } from "../records/told.ts";
import type { Engine } from "../state/engine.ts";
import type { PermissionAsk, QuestionAsk } from "../state/sessions/card-table.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import { noteOutput, type TurnRun } from "../state/turns/turn-run.ts";
import { ruleProblem } from "./governance.ts";

// The cards that wait for a person: each is announced once and resolved once.

export function showQuestion(engine: Engine, session: LiveSession, run: TurnRun, ask: QuestionAsk): void {
  session.cards.questions.set(ask.request.id, ask);
  noteOutput(run, "tool");
  engine.emit(session.id, { type: "question-asked", request: ask.request }, run.turnId);
}

/** Shows a permission card; without a `run` it belongs to an app's view. */
export function showPermission(
  engine: Engine,
  session: LiveSession,
  run: TurnRun | undefined,
  ask: PermissionAsk,
): void {
  session.cards.permissions.set(ask.request.id, ask);
  if (run) noteOutput(run, "tool");
  const { request, offer } = ask;
  // In a subagent's session an error would make its work count as failed; the next card of the session itself tells it.
  const problem = session.subagentChild ? undefined : ruleProblem(engine.governor, session.cwd);
  if (problem) engine.emit(session.id, { type: "error", message: problem }, run?.turnId);
  engine.emit(session.id, { type: "permission-asked", request, ...(offer && { offer }) }, run?.turnId);
}

/** Refuses a question and removes its card. False when the card stays open because the child could not be told. */
export function declineQuestion(engine: Engine, session: LiveSession, requestId: string): boolean {
  const { questions } = session.cards;
  const ask = questions.get(requestId);
  if (!ask) return false;
  if (ask.respond) ask.respond();
  else if (!refuse(engine, session, uiCancel(requestId))) return questions.get(requestId) !== ask;
  // If the child had to be stopped, that may have ended the turn and removed the card.
  if (questions.get(requestId) !== ask) return true;
  questions.delete(requestId);
  engine.emit(session.id, { type: "question-resolved", requestID: requestId, rejected: true }, ask.turnId);
  return true;
}

/** The same for a permission. Without `byPerson` nobody refused anything: the agent's call was interrupted. */
export function declinePermission(
  engine: Engine,
  session: LiveSession,
  requestId: string,
  { byPerson = false } = {},
): boolean {
  const { permissions } = session.cards;
  const ask = permissions.get(requestId);
  if (!ask) return false;
  if (byPerson) keepRefusal(engine, session, ask.request);
  if (ask.respond) ask.respond(false);
  else if (!refuse(engine, session, permissionResponse(ask, false)))
    return permissions.get(requestId) !== ask;
  if (permissions.get(requestId) !== ask) return true;
  permissions.delete(requestId);
  const event = { type: "permission-resolved", requestID: requestId, reply: "reject" } as const;
  engine.emit(session.id, byPerson ? event : { ...event, withdrawn: true }, ask.turnId);
  return true;
}

/** Refuses all open cards; `keepViews` spares those of apps' views. */
export function declineAll(engine: Engine, session: LiveSession, { keepViews = false } = {}): void {
  if (session.cards.empty) return;
  for (const id of [...session.cards.questions.keys()]) declineQuestion(engine, session, id);
  for (const [id, { lifetime }] of [...session.cards.permissions]) {
    if (!(keepViews && lifetime === "view")) declinePermission(engine, session, id);
  }
}

/** Tells the child of the refusal, or stops it. False when it still runs without knowing. */
function refuse(engine: Engine, { child }: LiveSession, frame: JsonRecord): boolean {
  if (!child.alive || child.send(frame)) return true;
  stopChild(engine, child);
  return !child.alive;
}

/** The answer to a child's approval request; cancelled when none of its options clearly fits. */
export function permissionResponse(ask: PermissionAsk, approved: boolean): JsonRecord {
  const { id } = ask.request;
  if (ask.method === "confirm") return { type: "extension_ui_response", id, confirmed: approved };
  const value = approved ? ask.approveValue : ask.denyValue;
  return value === undefined ? uiCancel(id) : { type: "extension_ui_response", id, value };
}
