import { useEffect, useRef } from "preact/hooks";
import { openOverlays } from "../surfaces/overlays.ts";

/** Calls `act` on Escape while the component is rendered, unless a menu or dialog is open above it. */
export function useEscape(act: (() => void) | undefined): void {
  const current = useRef(act);
  current.current = act;
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      // Escape closes the window of an input method.
      if (event.isComposing) return;
      if (event.key !== "Escape" || event.defaultPrevented || !current.current || openOverlays().length > 0)
        return;
      event.preventDefault();
      current.current();
    };
    document.addEventListener("keydown", onKey);
    return () => document.removeEventListener("keydown", onKey);
  }, []);
}
