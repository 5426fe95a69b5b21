import { errorMessage } from "../../../shared/text/error-message.ts";
import { flushFile } from "../../files/private-file.ts";
import { productHarnessError } from "../../harness/child/harness-names.ts";
import { transcriptOf } from "../../sessions/transcripts/transcript-file.ts";
import { declineAll } from "../cards/open-cards.ts";
import { stopChild } from "../children/child-exit.ts";
import { noOutputNote } from "../messages.ts";
import { takeBackUnsent } from "../records/message-record.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import { isLive, type TurnHooks, type TurnOutcome, type TurnRun } from "../state/turns/turn-run.ts";
import { publishOpenParts } from "../stream/message-parts.ts";
import { finishCheckpoint } from "./turn-checkpoint.ts";

/**
 * Ends the session's turn, whatever ended it: closes all that the turn holds, frees the session and reports, in this
 * order. It runs foreign code on its way, which may ask for the same end again: only the first one counts.
 */
export function finishTurn(
  engine: Engine,
  session: LiveSession,
  outcome: TurnOutcome,
  message?: string,
): void {
  const { run } = session;
  if (!run || run.outcome) return;
  if (outcome === "done" && run.hooks && run.completing !== "passed") {
    if (!run.completing) completeHooks(engine, session, run, run.hooks);
    return;
  }
  const { emit, table, subagents } = engine;
  const { turnId } = run;
  run.hooks?.abort();
  run.outcome = outcome;
  run.dispatched.raise();
  const carried = { turnId, ...(run.delivery && { deliveryId: run.delivery.deliveryId }) };
  engine.deliveries.turnEnded(carried, outcome, message);
  // A cancelled child may write on until it has ended.
  if (!run.cancelled) finishCheckpoint(engine, session, run);
  run.hostTools.dispose();
  publishOpenParts(emit, session, run);
  run.trace.close(outcome === "done" ? "success" : outcome);
  if (outcome === "done" && !(run.sawText || run.sawReasoning || run.sawTool)) {
    emit(session.id, { type: "assistant-message", text: noOutputNote(), synthetic: true }, turnId);
  }
  session.tools.clear();
  declineAll(engine, session, { keepViews: outcome === "done" });
  session.run = undefined;
  noteSent(engine, session, run);
  // What subagents did for a stopped request belongs to it: whoever stops the agent gives it the request first.
  if (!run.cancelled || !run.delegated || run.sent) takeBackUnsent(engine, session, run);
  engine.registry.touchSession(session.id);
  const transcript = transcriptOf(engine.registry.getEntry(session.id)?.raw);
  if (transcript) flushFile(transcript);
  if (message) emit(session.id, { type: "error", message }, turnId);
  emit(session.id, { type: "status", status: outcome }, turnId);
  emit(session.id, { type: "done" }, turnId);
  if (mayLackRequest(engine, session, run)) emit(session.id, { type: "timeline-invalidated" });
  engine.sessionsChanged();
  if (outcome === "done" && subagents) {
    setImmediate(() => {
      subagents
        .existing()
        ?.deliverPending(session.id)
        .catch(() => undefined);
    });
  }
  // A message that the child has but never read would turn up in the next turn, after it was sent again.
  const isStale = table.takeStale(session.id) || run.steering.length > 0;
  // A cancelled child gets the time to write down what it has.
  if (isStale && !run.cancelled && table.remove(session)) stopChild(engine, session.child);
}

/** An agent that took the request and died without a word may not have written it down: its text stays on record. */
function noteSent({ turns }: Engine, { id, child }: LiveSession, run: TurnRun): void {
  const hasIt = child.alive || run.completing || run.sawText || run.sawReasoning || run.sawTool;
  if (run.sent && hasIt && run.recordedTurn !== undefined) turns.sent(id, run.recordedTurn);
}

/** Whether only the conversation knows if the agent had the request: who reads it gets back what it lacks. */
function mayLackRequest({ authority, turns }: Engine, { id }: LiveSession, run: TurnRun): boolean {
  if (authority.disposed || !run.sent || run.recordedTurn === undefined) return false;
  return turns.read(id).get(run.recordedTurn)?.unsent !== undefined;
}

/** The turn stays open until its last hooks have run; any other end that comes first wins. */
function completeHooks(engine: Engine, session: LiveSession, run: TurnRun, hooks: TurnHooks): void {
  run.completing = "running";
  const end = (outcome: TurnOutcome, message?: string) => {
    if (isLive(session, run)) finishTurn(engine, session, outcome, message);
  };
  queueMicrotask(() => {
    hooks.complete().then(
      () => {
        run.completing = "passed";
        end("done");
      },
      (error) => end("error", productHarnessError(errorMessage(error))),
    );
  });
}
