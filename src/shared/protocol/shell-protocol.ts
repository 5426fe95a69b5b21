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
  /** What the last run did, "" when there is nothing to say. */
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
  label: string;
  icon: string | null;
  summary: string;
}

/** One-way messages about what happens around a page. Never acknowledged. */
export type ShellEvent =
  | { kind: "auth"; state: DesktopAuthState }
  | { kind: "update"; state: UpdateState }
  | { kind: "whiteboard-changed"; sessionId: string; revision: number }
  | { kind: "chat"; event: ChatEvent }
  | { kind: "system-theme"; systemDark: boolean }
  /** The window came to the front, or has left it. */
  | { kind: "activated" }
  | { kind: "deactivated" }
  /** Pushes passed the page by while it did not answer. */
  | { kind: "missed" }
  | { kind: "schedules-changed" }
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
