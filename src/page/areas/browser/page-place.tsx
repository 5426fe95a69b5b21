import type { ComponentChildren, RefObject } from "preact";
import { useLayoutEffect } from "preact/hooks";
import type { BrowserApi } from "../../../shared/protocol/page-bridge-api.ts";
import { isCovered, onOverlaysChange } from "../../ui/surfaces/overlays.ts";

const LOOK_AGAIN_MS = 50;

interface PagePlaceProps {
  place: RefObject<HTMLDivElement | null>;
  api: BrowserApi;
  sessionId: string | null;
  /** Something else is shown in the page's place. */
  isTaken: boolean;
  /** The page is still to come. */
  isAwaited: boolean;
  children: ComponentChildren;
}

/**
 * The area that a page covers. Pages lie above everything drawn here, so the page is hidden while a menu or dialog
 * overlaps the area. Without a page the children are shown.
 */
export function PagePlace({ place, api, sessionId, isTaken, isAwaited, children }: PagePlaceProps) {
  useLayoutEffect(() => {
    const element = place.current;
    if (!element) return;
    let look: ReturnType<typeof setTimeout> | undefined;
    const tell = () => {
      clearTimeout(look);
      const box = element.getBoundingClientRect();
      const { x, y, width, height } = box;
      const covered = isCovered(box);
      api.setBounds({ x, y, width, height, pageWidth: window.innerWidth });
      api.setVisible(!isTaken && !covered);
      // Overlays announce that they open, but not always that they close, so look again.
      if (covered) look = setTimeout(tell, LOOK_AGAIN_MS);
    };
    // The shell closes the panel for each newly shown session until this call.
    api.setContext(sessionId);
    const observer = new ResizeObserver(tell);
    observer.observe(element);
    window.addEventListener("resize", tell);
    const stopOverlays = onOverlaysChange(tell);
    tell();
    return () => {
      clearTimeout(look);
      observer.disconnect();
      window.removeEventListener("resize", tell);
      stopOverlays();
      api.setVisible(false);
    };
  }, [place, api, sessionId, isTaken]);
  return (
    <div class="page-place" ref={place} tabIndex={-1} aria-busy={isAwaited}>
      {children}
    </div>
  );
}
