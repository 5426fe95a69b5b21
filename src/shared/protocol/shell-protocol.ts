import type { DesktopAuthState } from "../account/auth-state.ts";
import type { ChatEvent } from "../chat/chat.ts";
import type { ShellIntent } from "../shortcuts/shell-intent.ts";
import type { UpdateState } from "./updates.ts";

export type ActivityState = "idle" | "running" | "waiting" | "finished" | "failed";

export interface MenuBarRow {
  id: string;
  title: string;
  cwd: string;
  state: ActivityState;
  icon: string | null;
  label: string;
  startedAt: number | null;
  /** A summary of the last run, or "". */
  receipt: string;
  unseen: boolean;
}

export interface MenuBarSnapshot {
  sessions: MenuBarRow[];
  total: number;
  running: number;
  unseen: number;
  waiting: number;
  unseenFailed: number;
}

export interface PaneActivity {
  state: ActivityState;
  unseen: boolean;
  label: string;
  icon: string | null;
  summary: string;
}

/** Messages to a page about its surroundings, which are never acknowledged. */
export type ShellEvent =
  | { kind: "auth"; state: DesktopAuthState }
  | { kind: "update"; state: UpdateState }
  | { kind: "whiteboard-changed"; sessionId: string; revision: number }
  | { kind: "chat"; event: ChatEvent }
  | { kind: "system-theme"; systemDark: boolean }
  /** The window came to the front, or has left it. */
  | { kind: "activated" }
  | { kind: "deactivated" }
  /** Pushes were skipped while the page did not answer. */
  | { kind: "missed" }
  | { kind: "schedules-changed" }
  /** Git has changed a repository whose changes are being shown. */
  | { kind: "repository-changed"; repoRoot: string }
  | { kind: "remote-changed" }
  | { kind: "intent"; intent: ShellIntent }
  | { kind: "full-screen"; fullScreen: boolean }
  | { kind: "panel"; visible: boolean }
  | { kind: "sessions"; snapshot: MenuBarSnapshot }
  | { kind: "activity"; activities: Record<string, PaneActivity> };

export type PullRequestNotice = { sessionId: string; repository: string } & (
  | { kind: "checks-failed"; number: number; failed: number }
  | { kind: "checks-passed"; number: number }
  | { kind: "review-comments"; number: number; count: number }
  | { kind: "create-failed"; detail: string }
);
