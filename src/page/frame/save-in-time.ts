import type { Workbench } from "../store/workbench.ts";

const MODIFIERS = ["Alt", "Control", "Meta"];

/**
 * Writes down what still waits for it whenever the person may be about to leave: a window that is closed leaves its page
 * no time for that.
 */
export function saveInTime({ host, layout }: Pick<Workbench, "host" | "layout">): void {
  const save = () => layout.save();
  host.onShellEvent((event) => {
    // Also told before the application ends, which waits for it.
    if (event.kind === "deactivated") save();
  });
  window.addEventListener("blur", save);
  window.addEventListener("pagehide", save);
  // The window is closed by a button outside of the page, or by a chord.
  document.documentElement.addEventListener("pointerleave", save);
  const onKey = ({ key }: KeyboardEvent) => {
    if (MODIFIERS.includes(key)) save();
  };
  document.addEventListener("keydown", onKey, true);
}
