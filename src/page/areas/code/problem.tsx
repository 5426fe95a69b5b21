/*
 * Shows why the session's last action failed, with a hint to choose another model when the
 * session's own is gone and a sign-in button when hasModel finds none. The text comes from the
 * session's problem signal, and closing the alert clears that same signal.
 */
import { SignInButton } from "../../pieces/sign-in-button.tsx";
import { hasModel } from "../../store/account/settings.ts";
import type { Session } from "../../store/session/session.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { IconButton } from "../../ui/icon-button.tsx";
import { Mark } from "../../ui/mark.tsx";
import { modelOf } from "./console/choices.tsx";
import { texts } from "./texts.ts";

/** Why the last action failed, as the host says. */
export function Problem({ session }: { session: Session }) {
  const workbench = useWorkbench();
  const problem = session.problem.value;
  if (problem === null) return null;
  // The check below puts the session's model over the one in these settings; an empty one falls
  // back to the settings.
  const settings = workbench.settings.current.value;
  // A new session offers it above.
  const needsAccount =
    session.id.value !== null &&
    !hasModel({ ...settings, model: modelOf(session, workbench) || settings.model });
  return (
    <div class="problem" role="alert">
      <Mark state="failed" />
      <p>
        {problem}
        {workbench.models.isGone(modelOf(session, workbench)) && (
          <>
            <br />
            {texts.chooseModel()}
          </>
        )}
      </p>
      {needsAccount && <SignInButton />}
      <IconButton
        icon="cross"
        name={texts.close()}
        press={() => {
          // Null is the value on which nothing is rendered, so the alert stays away until another
          // problem is set.
          session.problem.value = null;
        }}
      />
    </div>
  );
}
