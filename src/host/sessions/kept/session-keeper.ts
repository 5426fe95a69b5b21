import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";

/**
 * A store that keeps something for each session, and is told when the session gets another id, is copied or deleted.
 */
export interface SessionKeeper {
  forget(sessionId: string): unknown;
  /** The requests since this time have been removed from the conversation. Called before `move`. */
  withdraw?(sessionId: string, since: number): unknown;
  /** Called before `move`. What is stored for `to` when this returns survives even if the host ends before `move`. */
  prepare?(from: string, to: string, turns: number): unknown;
  /** The conversation goes on under another id with its first `turns` turns. Without a number, with all. */
  move?(from: string, to: string, turns?: number): unknown;
  /** A second conversation begins with the same first `turns` turns. */
  copy?(from: string, to: string, turns: number): unknown;
}

/** Calls all keepers; an error in one affects neither the session nor the others. */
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
