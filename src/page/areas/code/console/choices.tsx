import { CLOUD_FOLDER } from "../../../../shared/places/place.ts";
import type { Session } from "../../../store/session.ts";
import { useWorkbench } from "../../../store/workbench.ts";
import { ChoiceMenu } from "../../../ui/popup.tsx";
import { ModelMenu, PermissionMenu } from "../../../ui/run-choices.tsx";
import { texts } from "../texts.ts";

const MODES = ["build", "plan"] as const;

/** How the next request is carried out. */
export function Choices({ session }: { session: Session }) {
  const { conversation, sessions, settings } = useWorkbench();
  const { model: usualModel, permissionMode } = settings.current.value;
  const model =
    session.id.value === null ? session.model.value || usualModel : (sessions.metaOf(session)?.model ?? "");
  return (
    <>
      {/* The agent in the cloud knows no modes, and has a computer of its own. */}
      {session.folder.value !== CLOUD_FOLDER && (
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
      <ModelMenu class="model" chosen={model} choose={(id) => conversation.setModel(session, id)} />
    </>
  );
}
