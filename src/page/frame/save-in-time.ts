import type { Workbench } from "../store/workbench.ts";

const MODIFIERS = ["Alt", "Control", "Meta"];

/** Saves pending changes whenever the person may be about to leave, since a closing window gives its page no time. */
export function saveInTime({ host, layout }: Pick<Workbench, "host" | "layout">): void {
  const save = () => layout.save();
  host.onShellEvent((event) => {
    // Also sent before the application ends, which waits for the save.
    if (event.kind === "deactivated") save();
  });
  window.addEventListener("blur", save);
  window.addEventListener("pagehide", save);
  // The pointer may be on its way to the button that closes the window.
  document.documentElement.addEventListener("pointerleave", save);
  const onKey = ({ key }: KeyboardEvent) => {
    if (MODIFIERS.includes(key)) save();
  };
  document.addEventListener("keydown", onKey, true);
}
