/*
 * Lets the person choose where web pages and local servers open, as two separate settings with the
 * same two places. A choice is saved at once through run(), whose problem is shown above the
 * fields.
 */
import { useWorkbench } from "../../store/workbench.ts";
import { Failure, useAction } from "../../ui/action.tsx";
import { Field, Pick } from "../../ui/forms/field.tsx";
import { texts } from "./texts.ts";

/** The setting of where links in a conversation open. */
export default function Links() {
  const { settings } = useWorkbench();
  const { run, problem } = useAction();
  const { webLinkDestination, devLinkDestination } = settings.current.value;
  // The first item of each pair is the value that gets saved, the second its label. `as const`
  // keeps the values as literal types instead of plain strings.
  const places = [
    ["system", texts.places.system()],
    ["built-in", texts.places["built-in"]()],
  ] as const;
  return (
    <>
      <Failure message={problem} />
      <Field label={texts.web()}>
        {(id) => (
          <Pick
            labelledBy={id}
            choices={places}
            chosen={webLinkDestination}
            choose={(chosen) => run(() => settings.save({ webLinkDestination: chosen }))}
          />
        )}
      </Field>
      <Field label={texts.dev()} help={texts.devHelp()}>
        {(id) => (
          <Pick
            labelledBy={id}
            choices={places}
            chosen={devLinkDestination}
            choose={(chosen) => run(() => settings.save({ devLinkDestination: chosen }))}
          />
        )}
      </Field>
    </>
  );
}
