export const TABS = ["chat", "agent", "settings", "schedules"] as const;
export type Tab = (typeof TABS)[number];

/** An action requested outside of the page, to be carried out by the page. */
export type ShellIntent =
  | { kind: "tab"; tab: Tab /** A page of the settings. */; page?: string }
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
