import type { HarnessChild } from "../../harness/child/harness-child.ts";
import type { LiveSession } from "./live-session.ts";
import type { TurnOutcome } from "./turn-run.ts";

/** How every part of the engine ends a turn and stops a child. */
export interface TurnControl {
  /** Ends the session's turn, once; without a turn it does nothing. */
  end(session: LiveSession, outcome: TurnOutcome, message?: string): void;
  /** The child's exit is dealt with before this returns: a turn of a session still in the table ends with it. */
  stopChild(child: HarnessChild): void;
}
