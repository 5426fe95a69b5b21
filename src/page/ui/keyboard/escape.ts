import { useEffect, useRef } from "preact/hooks";
import { openOverlays } from "../surfaces/overlays.ts";

/** What Escape does as long as something is drawn in another's place, unless a menu or dialog floats above it. */
export function useEscape(act: (() => void) | undefined): void {
  const current = useRef(act);
  current.current = act;
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      // An input method closes its own window with it.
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
