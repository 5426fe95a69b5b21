import { useState } from "preact/hooks";
import { errorMessage } from "../../shared/text/error-message.ts";

/** Runs a button's action: tells whether it is still running, and the error if it fails. */
export function useAction() {
  const [isBusy, setBusy] = useState(false);
  const [problem, setProblem] = useState("");
  const run = async (act: () => Promise<unknown>): Promise<boolean> => {
    setBusy(true);
    setProblem("");
    try {
      await act();
      return true;
    } catch (error) {
      setProblem(errorMessage(error));
      return false;
    } finally {
      setBusy(false);
    }
  };
  return { isBusy, problem, run };
}

export const Failure = ({ message }: { message: string | null }) =>
  message ? (
    <p class="problem" role="alert">
      {message}
    </p>
  ) : null;
