import { useEffect, useState } from "preact/hooks";
import {
  type BrowserAutomationState,
  type BrowserState,
  EMPTY_BROWSER_STATE,
  type ForwardedShortcut,
} from "../../../shared/browser/browser-state.ts";
import type { BrowserApi } from "../../../shared/protocol/page-bridge-api.ts";

const NOBODY: BrowserAutomationState = {
  sessionId: null,
  activeTabId: null,
  tabs: [],
  paused: false,
  activity: null,
  viewport: null,
};

/** What the browser shows for a session, and who uses it. */
export function useBrowser(api: BrowserApi, sessionId: string | null) {
  const [page, setPage] = useState<BrowserState>(EMPTY_BROWSER_STATE);
  const [automation, setAutomation] = useState(NOBODY);
  useEffect(() => {
    const ends = [api.onState(setPage), api.onAutomationState(setAutomation), api.onShortcut(press)];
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

/** The workbench's chords work inside a page too. */
function press(shortcut: ForwardedShortcut): void {
  window.dispatchEvent(new KeyboardEvent("keydown", { ...shortcut, bubbles: true, cancelable: true }));
}
