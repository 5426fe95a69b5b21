import { errorMessage } from "../../../shared/text/error-message.ts";
import { flushFile } from "../../files/private-file.ts";
import { productHarnessError } from "../../harness/child/harness-names.ts";
import { transcriptOf } from "../../sessions/transcripts/transcript-file.ts";
import { declineAll } from "../cards/open-cards.ts";
import { stopChild } from "../children/child-exit.ts";
import { noOutputNote } from "../messages.ts";
import { takeBackUnsent } from "../records/message-record.ts";
import { forgetWriting, keepEnd, keepItem } from "../records/told.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import { isLive, type TurnHooks, type TurnOutcome, type TurnRun } from "../state/turns/turn-run.ts";
import { publishOpenParts } from "../stream/message-parts.ts";
import { duringStep, finishCheckpoint } from "./turn-checkpoint.ts";

/**
 * Ends the session's turn: closes everything that the turn holds, frees the session and reports, in this order. Other
 * code called on the way may ask for the end again; only the first call counts.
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
  if (outcome !== "done") run.halted.abort();
  const carried = { turnId, ...(run.delivery && { deliveryId: run.delivery.deliveryId }) };
  engine.deliveries.turnEnded(carried, outcome, message);
  // A cancelled child may go on writing until it has ended, so its snapshot is taken then.
  if (!run.cancelled) finishCheckpoint(engine, session, run);
  run.hostTools.dispose();
  publishOpenParts(emit, session, run);
  keepUnstored(engine, session, run);
  run.trace.close(outcome === "done" ? "success" : outcome);
  if (outcome === "done" && !(run.sawText || run.sawReasoning || run.sawTool)) {
    emit(session.id, { type: "assistant-message", text: noOutputNote(), synthetic: true }, turnId);
  }
  declineAll(engine, session, { keepViews: outcome === "done" });
  session.tools.clear();
  session.run = undefined;
  noteSent(engine, session, run);
  // Not when subagents have worked for a stopped request: `handOver` still gives it to the agent, so that their
  // changes belong to it.
  if (!run.cancelled || !run.delegated || run.sent) takeBackUnsent(engine, session, run);
  keepEnd(engine, session, run, outcome, message);
  engine.registry.touchSession(session.id);
  const transcript = transcriptOf(engine.registry.getEntry(session.id)?.raw);
  if (transcript) flushFile(transcript);
  if (message) emit(session.id, { type: "error", message }, turnId);
  emit(session.id, { type: "status", status: outcome }, turnId);
  emit(session.id, { type: "done" }, turnId);
  // Pages confirm by reading it that they have what was given back.
  const isToBeRead = engine.returned.has(session.id) || mayLackRequest(engine, session, run);
  if (isToBeRead) emit(session.id, { type: "timeline-invalidated" });
  engine.sessionsChanged();
  if (outcome === "done" && subagents) {
    setImmediate(() => {
      subagents
        .existing()
        ?.deliverPending(session.id)
        .catch(() => undefined);
    });
  }
  // A child with unread messages is replaced: it would answer them in the next turn, although they are sent again.
  const isStale = table.takeStale(session.id) || run.steering.length > 0;
  // A cancelled child is stopped later, so that it can save its conversation.
  if (isStale && !run.cancelled && table.remove(session)) stopChild(engine, session.child);
}

/** Keeps what the agent wrote in a message that it has not ended. If it stores that all the same, pages show it once. */
function keepUnstored(engine: Engine, { id }: LiveSession, { said }: TurnRun): void {
  for (const { text } of said) {
    if (typeof text !== "string") continue;
    keepItem(engine, id, (partId) => ({ kind: "assistant", text, partId, cutOff: true }));
  }
  forgetWriting(engine, id);
}

/**
 * Records that the agent has the request. If the agent died without any output, it may not have saved the request, so
 * the text stays on record.
 */
function noteSent({ turns }: Engine, { id, child }: LiveSession, run: TurnRun): void {
  const hasIt = child.alive || run.completing || run.sawText || run.sawReasoning || run.sawTool;
  if (run.sent && hasIt && run.recordedTurn !== undefined) turns.sent(id, run.recordedTurn);
}

/**
 * Whether it is unknown if the agent has saved the request; reading the conversation then gives it back if it is
 * missing.
 */
function mayLackRequest({ authority, turns }: Engine, { id }: LiveSession, run: TurnRun): boolean {
  if (authority.disposed || !run.sent || run.recordedTurn === undefined) return false;
  return turns.read(id).get(run.recordedTurn)?.unsent !== undefined;
}

/** Runs the hooks for a successful end before the turn ends; any other end that comes first wins. */
function completeHooks(engine: Engine, session: LiveSession, run: TurnRun, hooks: TurnHooks): void {
  run.completing = "running";
  const end = (outcome: TurnOutcome, message?: string) => {
    if (isLive(session, run)) finishTurn(engine, session, outcome, message);
  };
  queueMicrotask(() => {
    duringStep(run, () => hooks.complete()).then(
      () => {
        run.completing = "passed";
        end("done");
      },
      (error) => end("error", productHarnessError(errorMessage(error))),
    );
  });
}
