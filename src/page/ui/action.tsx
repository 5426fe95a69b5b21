import { useState } from "preact/hooks";
import { errorMessage } from "../../shared/text/error-message.ts";

/** Runs what a button asks for: says whether it goes on, and what went wrong. */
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
