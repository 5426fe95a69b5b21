import { errorMessage } from "../../../shared/text/error-message.ts";
import { productHarnessError } from "../../harness/child/harness-names.ts";
import type { OpenCards } from "../cards/open-cards.ts";
import { noOutputNote } from "../messages.ts";
import type { DeliveryLedger } from "../state/delivery-ledger.ts";
import type { LiveSession } from "../state/live-session.ts";
import type { RegistryAccess } from "../state/registry-access.ts";
import type { SessionTable } from "../state/session-table.ts";
import type { SubagentAccess } from "../state/subagent-access.ts";
import type { TurnControl } from "../state/turn-control.ts";
import { isLive, type TurnHooks, type TurnOutcome, type TurnRun } from "../state/turn-run.ts";
import type { Emit } from "../stream/emit.ts";
import { publishOpenParts } from "../stream/message-parts.ts";
import type { TurnCheckpoints } from "./turn-checkpoint.ts";

export interface FinishNeeds {
  emit: Emit;
  table: SessionTable;
  registry: Pick<RegistryAccess, "touchSession">;
  control: TurnControl;
  cards: Pick<OpenCards, "declineAll">;
  checkpoints: Pick<TurnCheckpoints, "finish">;
  deliveries: DeliveryLedger;
  subagents: SubagentAccess | undefined;
  sessionsChanged(): void;
}

/**
 * Ends the session's turn, whatever ended it: closes all that the turn holds, frees the session and reports, in this
 * order. It runs foreign code on its way, which may ask for the same end again: only the first one counts.
 */
export function finishTurn(
  needs: FinishNeeds,
  session: LiveSession,
  outcome: TurnOutcome,
  message?: string,
): void {
  const { run } = session;
  if (!run || run.outcome) return;
  if (outcome === "done" && run.hooks && run.completing !== "passed") {
    if (!run.completing) completeHooks(needs, session, run, run.hooks);
    return;
  }
  const { emit, table, control, subagents } = needs;
  const { turnId } = run;
  run.hooks?.abort();
  run.outcome = outcome;
  run.dispatched.raise();
  const carried = { turnId, ...(run.delivery && { deliveryId: run.delivery.deliveryId }) };
  needs.deliveries.turnEnded(carried, outcome, message);
  needs.checkpoints.finish(session, run);
  run.hostTools.dispose();
  publishOpenParts(emit, session, run);
  run.trace.close(outcome === "done" ? "success" : outcome);
  if (outcome === "done" && !(run.sawText || run.sawReasoning || run.sawTool)) {
    emit(session.id, { type: "assistant-message", text: noOutputNote(), synthetic: true }, turnId);
  }
  session.tools.clear();
  needs.cards.declineAll(session, { keepViews: outcome === "done" });
  session.run = undefined;
  needs.registry.touchSession(session.id);
  if (message) emit(session.id, { type: "error", message }, turnId);
  emit(session.id, { type: "status", status: outcome }, turnId);
  emit(session.id, { type: "done" }, turnId);
  needs.sessionsChanged();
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
  if (isStale && !run.cancelled && table.remove(session)) control.stopChild(session.child);
}

/** The turn stays open until its last hooks have run; any other end that comes first wins. */
function completeHooks(needs: FinishNeeds, session: LiveSession, run: TurnRun, hooks: TurnHooks): void {
  run.completing = "running";
  const end = (outcome: TurnOutcome, message?: string) => {
    if (isLive(session, run)) finishTurn(needs, session, outcome, message);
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
