import { useSignalEffect } from "@preact/signals";
import { notOfferedText } from "../../shared/activity-texts/not-offered.ts";
import { text } from "../language.ts";
import { useWorkbench } from "../store/workbench.ts";
import { IconButton } from "../ui/icon-button.tsx";

const READ_MS = 6000;

/** Shows errors from the list of sessions and other places that can't show them. */
export function Notice() {
  const { notice } = useWorkbench();
  useSignalEffect(() => {
    // The person can't do anything about this one, so it disappears by itself.
    if (notice.value !== notOfferedText()) return undefined;
    const timer = setTimeout(() => {
      notice.value = null;
    }, READ_MS);
    return () => clearTimeout(timer);
  });
  if (notice.value === null) return null;
  const close = text("Fechar", "Close");
  return (
    <div class="notice" role="alert">
      <p class="grow">{notice}</p>
      <IconButton
        icon="cross"
        name={close}
        press={() => {
          notice.value = null;
        }}
      />
    </div>
  );
}
