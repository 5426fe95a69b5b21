export const TABS = ["chat", "agent", "settings", "schedules"] as const;
export type Tab = (typeof TABS)[number];

/** An action requested outside of the page, to be carried out by the page. */
export type ShellIntent =
  /** `page` is a page of the settings. */
  | { kind: "tab"; tab: Tab; page?: string }
  | { kind: "openSession"; sessionId: string }
  | { kind: "openBrowser"; url: string }
  | { kind: "paneCount"; count: number }
  | { kind: "cyclePane"; forward: boolean }
  | { kind: "stepThread"; forward: boolean }
  | {
      kind:
        | "palette"
        | "terminal"
        | "newSession"
        | "newConversation"
        | "closePane"
        | "chooseFolder"
        | "historyBack"
        | "historyForward"
        | "toggleSidebar"
        | "shortcuts"
        | "toggleBrowser"
        | "find"
        | "signOut";
    };
