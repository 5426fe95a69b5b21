import type { Session } from "../../store/session.ts";
import { Icon } from "../../ui/icons.tsx";
import { Mark } from "../../ui/mark.tsx";
import { texts } from "./texts.ts";

/** Why the last thing asked for did not happen, in the host's words. */
export function Problem({ session }: { session: Session }) {
  const problem = session.problem.value;
  if (problem === null) return null;
  return (
    <div class="problem" role="alert">
      <Mark state="failed" />
      <p>{problem}</p>
      <button
        type="button"
        class="button only-icon"
        aria-label={texts.close()}
        title={texts.close()}
        onClick={() => {
          session.problem.value = null;
        }}
      >
        <Icon name="cross" />
      </button>
    </div>
  );
}
