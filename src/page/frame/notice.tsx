import { text } from "../language.ts";
import { useWorkbench } from "../store/workbench.ts";
import { IconButton } from "../ui/icon-button.tsx";

/** Shows errors from the list of sessions and other places that can't show them. */
export function Notice() {
  const { notice } = useWorkbench();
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
