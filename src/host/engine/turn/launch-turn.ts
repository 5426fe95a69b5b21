import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import { newTurnRun } from "../state/turns/turn-run.ts";
import { dispatchPrompt } from "./dispatch-prompt.ts";
import { openTurnTrace } from "./execution-trace.ts";
import { beginCheckpoint } from "./turn-checkpoint.ts";

export interface TurnRequest {
  prompt: string;
  turnId: string;
  /** Set for a session's first turn. */
  draftId?: string;
  recordedTurn: number | undefined;
  scheduledRunId: string | undefined;
  literal: boolean;
  /** Absent for a turn of a subagent. */
  requestedAt?: number;
  /** The work for the turn's snapshot that was done while its agent started. */
  prepared?: Promise<boolean> | undefined;
}

/** Starts a turn in an idle session; the prompt is sent after the caller's own work. */
export function launchTurn(engine: Engine, session: LiveSession, request: TurnRequest): void {
  const { prompt, turnId } = request;
  const delivery = engine.deliveries.trusted(prompt);
  const run = newTurnRun({
    turnId,
    draftId: request.draftId,
    recordedTurn: request.recordedTurn,
    scheduledRunId: request.scheduledRunId ?? delivery?.scheduledRunId,
    prompt,
    literal: request.literal,
    requestedAt: request.requestedAt,
    delivery,
    work: engine.workBetween.get(session.id),
  });
  engine.workBetween.delete(session.id);
  session.run = run;
  engine.registry.touchSession(session.id, engine.worker);
  run.trace = openTurnTrace(engine, session, run);
  beginCheckpoint(engine, session, run, request.prepared);
  if (delivery) engine.deliveries.admitted(delivery.deliveryId, turnId);
  setImmediate(() => {
    if (session.run !== run) return;
    engine.emit(session.id, { type: "status", status: "running" }, turnId);
    void dispatchPrompt(engine, session, run);
  });
}
