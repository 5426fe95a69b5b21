import { CLOUD_FOLDER } from "../../../../shared/places/place.ts";
import { firstModel } from "../../../store/models.ts";
import type { Session } from "../../../store/session.ts";
import { useWorkbench } from "../../../store/workbench.ts";
import { ModelMenu, PermissionMenu } from "../../../ui/forms/run-choices.tsx";
import { ChoiceMenu } from "../../../ui/popup.tsx";
import { texts } from "../texts.ts";

const MODES = ["build", "plan"] as const;

/** How the next request is carried out. */
export function Choices({ session }: { session: Session }) {
  const { conversation, sessions, settings } = useWorkbench();
  const { permissionMode } = settings.current.value;
  const isInCloud = session.folder.value === CLOUD_FOLDER;
  const model =
    session.id.value === null ? firstModel(session, settings) : (sessions.metaOf(session)?.model ?? "");
  return (
    <>
      {/* The agent in the cloud knows no modes, and has a computer of its own. */}
      {!isInCloud && (
        <>
          <ChoiceMenu
            name={texts.mode()}
            choices={MODES.map((mode) => ({
              value: mode,
              label: texts.modes[mode](),
              detail: texts.modeDetails[mode](),
            }))}
            chosen={session.mode.value}
            choose={(mode) => {
              session.mode.value = mode;
            }}
          />
          <PermissionMenu
            chosen={session.permissionMode.value ?? permissionMode}
            choose={(mode) => {
              session.permissionMode.value = mode;
            }}
          />
        </>
      )}
      <ModelMenu
        class="model"
        ofAccount={isInCloud}
        chosen={model}
        choose={(id) => conversation.setModel(session, id)}
      />
    </>
  );
}
