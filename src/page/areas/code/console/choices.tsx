import { useComputed } from "@preact/signals";
import { CLOUD_FOLDER } from "../../../../shared/places/place.ts";
import { ModelMenu, PermissionMenu } from "../../../pieces/run-choices.tsx";
import { firstModel } from "../../../store/account/models.ts";
import { nextMode, type Session } from "../../../store/session/session.ts";
import { useWorkbench, type Workbench } from "../../../store/workbench.ts";
import { ChoiceMenu } from "../../../ui/surfaces/popup.tsx";
import { texts } from "../texts.ts";

const MODES = ["build", "plan"] as const;

/** The model that the next request goes to; "" is the default. */
export const modelOf = (session: Session, { sessions, settings }: Workbench): string =>
  session.id.value === null ? firstModel(session, settings) : (sessions.metaOf(session)?.model ?? "");

/** The choices of how the next request is carried out. */
export function Choices({ session }: { session: Session }) {
  const workbench = useWorkbench();
  const { conversation, settings } = workbench;
  const { permissionMode } = settings.current.value;
  const isInCloud = session.folder.value === CLOUD_FOLDER;
  // What the person hasn't chosen here comes with the history.
  const isUntold = ["unread", "reading"].includes(session.history.value);
  const unstored = session.unstoredModes.value;
  const mode = useComputed(() => nextMode(session)).value;
  return (
    <>
      {/* The agent in the cloud has no permission modes, and works on a computer of its own. */}
      {!isInCloud && (
        <>
          <ChoiceMenu
            class={isUntold && !unstored.mode && mode === session.mode.value ? "mode untold" : "mode"}
            name={texts.mode()}
            choices={MODES.map((mode) => ({
              value: mode,
              label: texts.modes[mode](),
              detail: texts.modeDetails[mode](),
            }))}
            chosen={mode}
            choose={(mode) => conversation.setModes(session, { mode })}
          />
          <PermissionMenu
            class={isUntold && !unstored.permissionMode ? "untold" : ""}
            chosen={session.permissionMode.value ?? permissionMode}
            choose={(permissionMode) => conversation.setModes(session, { permissionMode })}
          />
        </>
      )}
      <ModelMenu
        class="model"
        ofAccount={isInCloud}
        chosen={modelOf(session, workbench)}
        choose={(id) => conversation.setModel(session, id)}
      />
    </>
  );
}
