import type { TurnStatus } from "../../../shared/protocol/agent-events.ts";
import { finishText, lastTurn, note, noteReadTexts } from "./items.ts";
import type { Session } from "./session.ts";
import { newTurn, type Turn, type TurnRequest } from "./turn.ts";

/** Shows the person's request at once; the host does not send it back. */
export function showRequest(session: Session, request: TurnRequest, now: number): Turn {
  const turn = newTurn(request);
  if (session.status.peek() === "running") {
    const before = session.turns.peek().at(-1);
    if (before) before.endedAt = now;
    turn.startedAt = now;
    turn.running.value = true;
  }
  session.turns.value = [...session.turns.peek(), turn];
  session.shown.texts.clear();
  session.arrived.push({ turn });
  return turn;
}

export function beginRun(session: Session, now: number): void {
  if (session.status.peek() !== "running") {
    session.status.value = "running";
    session.startedAt.value = now;
    session.begunRuns += 1;
    session.plan.value = [];
    // The host may begin by itself, with the modes that the person has chosen since.
    delete session.runsWith;
    endTexts(session, now);
    // The request for this run was shown just before it.
    session.arrived = session.arrived.filter((arrival) => "turn" in arrival).slice(-1);
  }
  const turn = lastTurn(session);
  if (turn.running.peek()) return;
  turn.running.value = true;
  turn.startedAt ??= now;
  delete turn.endedAt;
}

export function endRun(session: Session, status: Exclude<TurnStatus, "running">, now: number): void {
  const wasRunning = session.status.peek() === "running";
  session.status.value = status;
  session.compacting.value = false;
  if (!wasRunning) return;
  // Several turns when messages were sent into the running one; none when the agent never got the request.
  const turns = session.turns.peek().filter((candidate) => candidate.running.peek());
  const last = turns.at(-1);
  if (last && status === "cancelled") note(session, { type: "cancelled" });
  if (last && status === "error") noteFailure(session, last);
  if (last) endAnswer(session, last);
  endTexts(session, now);
  for (const running of turns) {
    running.running.value = false;
    running.endedAt ??= now;
  }
  session.arrived = [];
}

/** No text grows from one run to the next, even if its last words came after the end. */
function endTexts({ parts }: Session, now: number): void {
  for (const text of parts.values()) finishText(text, now);
  parts.clear();
}

/** The last text was the answer: a subagent's result may let the agent go on, and its new text follows below. */
export function endAnswer(session: Session, turn = lastTurn(session)): void {
  const told = turn.items.peek().findLast((item) => item.kind === "answer");
  if (told?.kind !== "answer") return;
  told.isFinal = true;
  if (session.shown.texts.size > 0) noteReadTexts(session);
}

/** An error right before the end is the reason for the end. */
function noteFailure(session: Session, turn: Turn): void {
  const items = turn.items.peek();
  const last = items.at(-1);
  const message = last?.kind === "note" && last.note.type === "error" ? last.note.message : "";
  if (message) turn.items.value = items.slice(0, -1);
  note(session, { type: "failed", message });
}
