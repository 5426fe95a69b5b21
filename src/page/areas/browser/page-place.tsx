import type { ComponentChildren, RefObject } from "preact";
import { useLayoutEffect } from "preact/hooks";
import type { BrowserApi } from "../../../shared/protocol/page-bridge-api.ts";
import { isCovered, onOverlaysChange } from "../../ui/surfaces/overlays.ts";

const LOOK_AGAIN_MS = 50;

interface PagePlaceProps {
  place: RefObject<HTMLDivElement | null>;
  api: BrowserApi;
  sessionId: string | null;
  /** Something else is wanted in the page's place. */
  isTaken: boolean;
  children: ComponentChildren;
}

/**
 * Where the page lies. It lies above everything that is drawn here, and so makes room for menus and dialogs over its
 * place too. Without a page one sees the children.
 */
export function PagePlace({ place, api, sessionId, isTaken, children }: PagePlaceProps) {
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
      // What floats tells when it opens, but may be gone without a word.
      if (covered) look = setTimeout(tell, LOOK_AGAIN_MS);
    };
    // The panel is closed for every session that comes into sight, until it says otherwise.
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
    <div class="page-place" ref={place} tabIndex={-1}>
      {children}
    </div>
  );
}
