export const TABS = ["chat", "agent", "settings", "schedules"] as const;
export type Tab = (typeof TABS)[number];

/** Something the user asked for outside the page that the page carries out. */
export type ShellIntent =
  | { kind: "tab"; tab: Tab }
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
