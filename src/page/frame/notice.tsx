import { useWorkbench } from "../store/workbench.ts";
import { Icon } from "../ui/icons.tsx";
import { text } from "../ui/text.ts";

/** What went wrong in the list of sessions, or anywhere else that has no place to say it. */
export function Notice() {
  const { notice } = useWorkbench();
  if (notice.value === null) return null;
  const close = text("Fechar", "Close");
  return (
    <div class="notice" role="alert">
      <p class="grow">{notice}</p>
      <button
        type="button"
        class="button only-icon"
        aria-label={close}
        title={close}
        onClick={() => {
          notice.value = null;
        }}
      >
        <Icon name="cross" />
      </button>
    </div>
  );
}
