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
 * The child ended its run without messages that were sent into it. Either it goes on with them by itself, or the
 * turn is over: a child that is still working says so.
 */
export function settleSteering(engine: Engine, session: LiveSession, run: TurnRun): void {
  run.settling ??= (async () => {
    await delay(STEER_GRACE_MS, undefined, { ref: false });
    const state: JsonRecord = await session.child.request("get_state").catch(() => ({}));
    run.settling = undefined;
    if (!isLive(session, run) || state.isStreaming === true) return;
    // Who sent a message and still waits learns that nobody took it; the others were told otherwise.
    const isLost = run.steering.some(({ accepted }) => accepted);
    finishTurn(engine, session, isLost ? "error" : "done", isLost ? lostSteering() : undefined);
  })();
}
