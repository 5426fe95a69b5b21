import { errorMessage } from "../../../shared/text/error-message.ts";
import type { Session } from "../session/session.ts";

/** How what is done in a conversation fails: in the session's `problem`. */
export interface Attempts {
  /** Runs an action; answers false when it failed. A failure that was expected is not told. */
  attempt(session: Session, act: () => Promise<unknown>, isExpected?: () => boolean): Promise<boolean>;
  fail(session: Session, problem: string): void;
}

export function createAttempts(
  /** Told of every problem too, since the person may be looking at another session. */
  failed: (session: Session, problem: string) => void,
): Attempts {
  const fail = (session: Session, problem: string) => {
    session.problem.value = problem;
    failed(session, problem);
  };
  return {
    fail,
    async attempt(session, act, isExpected = () => false) {
      session.problem.value = null;
      try {
        await act();
        return true;
      } catch (error) {
        if (!isExpected()) fail(session, errorMessage(error));
        return false;
      }
    },
  };
}
