import { setTimeout as delay } from "node:timers/promises";
import type { JsonRecord } from "../../../shared/text/json-values.ts";
import { STEER_GRACE_MS } from "../limits.ts";
import { lostSteering } from "../messages.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import type { TurnRun } from "../state/turns/turn-run.ts";
import { isLive } from "../state/turns/turn-run.ts";
import { finishTurn } from "../turn/finish-turn.ts";

/**
 * Decides what happens when the child has ended its run but not read messages that were sent into it: if it is still
 * working, it will read them; otherwise the turn is over.
 */
export function settleSteering(engine: Engine, session: LiveSession, run: TurnRun): void {
  run.settling ??= (async () => {
    await delay(STEER_GRACE_MS, undefined, { ref: false });
    const state: JsonRecord = await session.child.request("get_state").catch(() => ({}));
    run.settling = undefined;
    if (!isLive(session, run) || state.isStreaming === true) return;
    // Senders that still wait learn of the loss from their call; if others were told that the message was accepted,
    // the turn ends in error.
    const isLost = run.steering.some(({ accepted }) => accepted);
    finishTurn(engine, session, isLost ? "error" : "done", isLost ? lostSteering() : undefined);
  })();
}
