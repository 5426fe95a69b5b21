import { useEffect, useState } from "preact/hooks";
import {
  type BrowserAutomationState,
  type BrowserState,
  EMPTY_BROWSER_STATE,
  type ForwardedShortcut,
} from "../../../shared/browser/browser-state.ts";
import type { BrowserApi } from "../../../shared/protocol/page-bridge-api.ts";
import { dropRest } from "../../ui/keyboard/drop-rest.ts";

const NOBODY: BrowserAutomationState = {
  sessionId: null,
  activeTabId: null,
  tabs: [],
  paused: false,
  activity: null,
  viewport: null,
};

/** The page that the browser shows for a session, and who controls it. */
export function useBrowser(api: BrowserApi, sessionId: string | null) {
  const [page, setPage] = useState<BrowserState>(EMPTY_BROWSER_STATE);
  const [automation, setAutomation] = useState(NOBODY);
  useEffect(() => {
    const showState = (state: BrowserState) => {
      // Not when it is drawn: the next state may have come by then.
      if (state.hadKeyboard) dropRest();
      setPage(state);
    };
    const ends = [api.onState(showState), api.onAutomationState(setAutomation), api.onShortcut(press)];
    return () => {
      for (const end of ends) end();
    };
  }, [api]);
  useEffect(() => {
    void api.getState().then(setPage);
    void api.automationState().then(setAutomation);
  }, [api, sessionId]);
  return { page, automation, setAutomation };
}

/** The workbench's keyboard shortcuts also work inside a page. */
function press(shortcut: ForwardedShortcut): void {
  window.dispatchEvent(new KeyboardEvent("keydown", { ...shortcut, bubbles: true, cancelable: true }));
}
