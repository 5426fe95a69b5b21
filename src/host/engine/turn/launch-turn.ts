import type { DeliveryLedger } from "../state/delivery-ledger.ts";
import type { LiveSession } from "../state/live-session.ts";
import { newTurnRun, type TurnRun } from "../state/turn-run.ts";
import type { TurnTrace } from "../state/turn-trace.ts";
import type { Emit } from "../stream/emit.ts";
import type { TurnCheckpoints } from "./turn-checkpoint.ts";

export interface LaunchNeeds {
  emit: Emit;
  checkpoints: Pick<TurnCheckpoints, "begin">;
  deliveries: DeliveryLedger;
  openTrace(session: LiveSession, run: TurnRun): TurnTrace;
  dispatch(session: LiveSession, run: TurnRun, prompt: string): Promise<void>;
}

export interface TurnRequest {
  prompt: string;
  turnId: string;
  /** Present for a session's first turn. */
  draftId?: string;
  /** The position of the message in the harness's history, when it is to be recorded. */
  turnIndex: number | undefined;
  scheduledRunId: string | undefined;
  literal: boolean;
}

/** Gives an idle session its turn at once; the prompt goes out after the caller's own work. */
export function launchTurn(needs: LaunchNeeds, session: LiveSession, request: TurnRequest): void {
  const { prompt, turnId } = request;
  const delivery = needs.deliveries.trusted(prompt);
  const run = newTurnRun({
    turnId,
    draftId: request.draftId,
    turnIndex: request.turnIndex,
    scheduledRunId: request.scheduledRunId ?? delivery?.scheduledRunId,
    literal: request.literal,
    delivery,
  });
  session.run = run;
  run.trace = needs.openTrace(session, run);
  needs.checkpoints.begin(session, run);
  if (delivery) needs.deliveries.admitted(delivery.deliveryId, turnId);
  setImmediate(() => {
    if (session.run !== run) return;
    needs.emit(session.id, { type: "status", status: "running" }, turnId);
    void needs.dispatch(session, run, prompt);
  });
}
