import { PERMISSION_MODES } from "../../../../shared/settings/settings.ts";
import type { Session } from "../../../store/session.ts";
import { useWorkbench } from "../../../store/workbench.ts";
import { ChoiceMenu } from "../../../ui/popup.tsx";
import { texts } from "../texts.ts";

const MODES = ["build", "plan"] as const;

/** How the next request is carried out. */
export function Choices({ session }: { session: Session }) {
  const { conversation, models, sessions, settings } = useWorkbench();
  const { model: usualModel, permissionMode } = settings.current.value;
  const model =
    session.id.value === null ? session.model.value || usualModel : (sessions.metaOf(session)?.model ?? "");
  const offered = models.offered.value;
  const named = model && !offered.includes(model) ? [model, ...offered] : offered;
  return (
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
      <ChoiceMenu
        name={texts.permissions()}
        choices={PERMISSION_MODES.map((mode) => ({
          value: mode,
          label: texts.permissionModes[mode](),
          detail: texts.permissionDetails[mode](),
        }))}
        chosen={session.permissionMode.value ?? permissionMode}
        choose={(mode) => {
          session.permissionMode.value = mode;
        }}
      />
      <ChoiceMenu
        name={texts.model()}
        class="model"
        choices={[
          {
            value: "",
            label: texts.usualModel(),
            ...(models.usual.value && { detail: models.nameOf(models.usual.value) }),
          },
          ...named.map((id) => ({ value: id, label: models.nameOf(id) })),
        ]}
        chosen={model}
        choose={(id) => conversation.setModel(session, id)}
      />
    </>
  );
}
