import type { Session } from "../../store/session/session.ts";
import { IconButton } from "../../ui/icon-button.tsx";
import { Mark } from "../../ui/mark.tsx";
import { texts } from "./texts.ts";

/** Why the last action failed, as the host says. */
export function Problem({ session }: { session: Session }) {
  const problem = session.problem.value;
  if (problem === null) return null;
  return (
    <div class="problem" role="alert">
      <Mark state="failed" />
      <p>{problem}</p>
      <IconButton
        icon="cross"
        name={texts.close()}
        press={() => {
          session.problem.value = null;
        }}
      />
    </div>
  );
}
