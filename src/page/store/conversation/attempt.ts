import { errorMessage } from "../../../shared/text/error-message.ts";
import type { Session } from "../session/session.ts";

/** Runs actions in a conversation; failures are shown in the session's `problem`. */
export interface Attempts {
  /** Runs an action; false when it failed. Expected failures are not shown. */
  attempt(session: Session, act: () => Promise<unknown>, isExpected?: () => boolean): Promise<boolean>;
  fail(session: Session, problem: string): void;
}

export function createAttempts(
  /** Called for every failure, since the person may be looking at another session. */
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
