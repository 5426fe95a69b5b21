/*
 * Shows three notification settings as one choice and two switches. A change goes through `run` to
 * `settings.save` as a patch with just the changed key, so the other settings aren't sent along.
 * The controls share one `useAction`, so the single `Failure` above them serves them all.
 */
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { Field, Pick, Toggle } from "../../ui/forms/field.tsx";
import { texts } from "./texts.ts";

/** The settings for the system's notifications. */
export default function Notifications() {
  const { settings } = useWorkbench();
  const { run, problem } = useAction();
  // Reading `.value` while rendering subscribes the component to the settings. No local copy is
  // kept, so the controls show what the settings hold, not what was last clicked.
  const { turnNotifications, permissionNotifications, questionNotifications } = settings.current.value;
  return (
    <>
      <p class="dim lead">{texts.intro()}</p>
      <Failure message={problem} />
      <Field label={texts.turns()}>
        {(id) => (
          <Pick
            labelledBy={id}
            choices={[
              ["always", texts.turnChoices.always()],
              ["unfocused", texts.turnChoices.unfocused()],
              ["never", texts.turnChoices.never()],
            ]}
            chosen={turnNotifications}
            choose={(chosen) => run(() => settings.save({ turnNotifications: chosen }))}
          />
        )}
      </Field>
      <Field label={texts.permissions()}>
        {(id) => (
          <Toggle
            labelledBy={id}
            isOn={permissionNotifications}
            turn={(isOn) => run(() => settings.save({ permissionNotifications: isOn }))}
          />
        )}
      </Field>
      <Field label={texts.questions()}>
        {(id) => (
          <Toggle
            labelledBy={id}
            isOn={questionNotifications}
            turn={(isOn) => run(() => settings.save({ questionNotifications: isOn }))}
          />
        )}
      </Field>
    </>
  );
}
