import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";

/** Whoever keeps something of sessions: it follows a session to its new id, and goes with it. */
export interface SessionKeeper {
  forget(sessionId: string): unknown;
  /** `move` is about to come. What `to` has when this returns is there even if the host ends in between. */
  prepare?(from: string, to: string, turns: number): unknown;
  /** The conversation goes on under another id, with its first `turns` turns; with all of them when it was a draft. */
  move?(from: string, to: string, turns?: number): unknown;
  /** A second conversation begins with the same first `turns` turns. */
  copy?(from: string, to: string, turns: number): unknown;
}

/** One keeper's fault costs neither the session nor what the others keep. */
export async function tellKeepers(
  keepers: readonly SessionKeeper[],
  tell: (keeper: SessionKeeper) => unknown,
): Promise<void> {
  const told = keepers.map(async (keeper) => {
    try {
      await tell(keeper);
    } catch (error) {
      log("sessions", "something that is kept of a session could not follow:", errorMessage(error));
    }
  });
  await Promise.all(told);
}
