/** In pixels of the window. */
export interface BrowserBounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface BrowserProblem {
  code: "invalid-url" | "load-failed" | "crashed";
  /** In the engine's words. */
  description?: string;
}

/** Where the panel has room for a page. */
export interface PanelBounds extends BrowserBounds {
  /** The width of the workbench page in the same pixels, by which its zoom is computed. */
  pageWidth: number;
}

/** What one tab shows. */
export interface BrowserState {
  url: string;
  title: string;
  loading: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  /** A page is loaded in the tab. */
  ready: boolean;
  /** Shown instead of the page. */
  error: BrowserProblem | null;
  /** The page has just left while it had the keyboard, so that the person may go on typing. */
  hadKeyboard?: true;
}

export const EMPTY_BROWSER_STATE: Readonly<BrowserState> = {
  url: "",
  title: "",
  loading: false,
  canGoBack: false,
  canGoForward: false,
  ready: false,
  error: null,
};

export interface BrowserTabSummary {
  id: string;
  /** The session whose agent may use the tab; null for one of the person's own. */
  sessionId: string | null;
  url: string;
  title: string;
  /** The agent waits until the person gives the session's tabs back. */
  paused: boolean;
  /** The agent's action that runs in the tab. */
  activity: string | null;
  /** The page's size when the agent last saw it. */
  viewport: { width: number; height: number } | null;
}

/** How many tabs there can be, the person's own and the agents' together. */
export const MAX_BROWSER_TABS = 12;

/** Which sessions use the browser. The values outside of `tabs` are those of the visible tab. */
export interface BrowserAutomationState
  extends Pick<BrowserTabSummary, "sessionId" | "paused" | "activity" | "viewport"> {
  activeTabId: string | null;
  tabs: BrowserTabSummary[];
}

export interface BrowserControlRequest {
  command: "attach" | "take_control" | "resume" | "select_tab" | "close_tab" | "resize";
  /** The tab in sight when absent. */
  tabId?: string;
  sessionId?: string;
  width?: number;
  height?: number;
}

export interface BrowserHistoryEntry {
  id: string;
  url: string;
  title: string;
  /** In milliseconds since 1970. */
  visitedAt: number;
}

/** A profile of an installed browser from which sign-ins can be brought. */
export interface ForeignProfile {
  id: string;
  name: string;
  /** Empty when nobody is signed in. */
  account: string;
}

export type ProfilesFailure = "unsupported-platform" | "chrome-not-found" | "profiles-unreadable";

export interface ForeignProfiles {
  profiles: ForeignProfile[];
  failure?: ProfilesFailure;
}

export type CookieImportFailure =
  | "unsupported-platform"
  | "profile-missing"
  | "chrome-running"
  | "database-unreadable"
  | "keychain-unavailable"
  | "import-failed"
  | "import-in-progress";

export type CookieImportResult =
  { ok: true; imported: number; skipped: number } | { ok: false; failure: CookieImportFailure };

/** The browser that opens links on this machine. */
export interface DefaultBrowser {
  name: string;
  /** Address of a picture, "data:…". */
  icon: string | null;
}

export const UNKNOWN_DEFAULT_BROWSER: Readonly<DefaultBrowser> = { name: "", icon: null };

/** A key press in a tab that has a meaning for the workbench. */
export interface ForwardedShortcut {
  key: string;
  code: string;
  ctrlKey: boolean;
  metaKey: boolean;
  shiftKey: boolean;
  altKey: boolean;
  repeat: boolean;
}
