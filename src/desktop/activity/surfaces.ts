import { CalmNews } from "../../host/streams/pace.ts";
import type { BridgePush } from "../../shared/protocol/bridge-push.ts";
import { SHELL_CHANNEL } from "../../shared/protocol/ipc-protocol.ts";
import type { MenuBarSnapshot, PullRequestNotice, ShellEvent } from "../../shared/protocol/shell-protocol.ts";
import type { ShellIntent } from "../../shared/shortcuts/shell-intent.ts";
import type { Page } from "../../shell/contract.ts";
import type { ShellSurface } from "../requests/surfaces.ts";
import { AgentActivityCenter, type AgentNotifier } from "./activity-center.ts";

/** The main window's functions for menus and notifications. */
export interface ShellWindows {
  activateApp(): void;
  isAppActive(): boolean;
  sendIntent(intent: ShellIntent): void;
  showUnseen(count: number): void;
}

interface SurfaceOptions {
  windows: ShellWindows;
  /** Absent when there are no notifications. */
  notifier?: AgentNotifier;
  notifyPullRequest?(notice: PullRequestNotice): void;
}

/** Longer than a click takes. */
const SEEN_AFTER_MS = 500;

const SILENT: AgentNotifier = { prepare() {}, post() {} };

/** Connects menus, notifications and watching pages with the agents' activity. */
export class DesktopSurfaces implements ShellSurface {
  readonly #windows: ShellWindows;
  readonly #options: SurfaceOptions;
  readonly #center: AgentActivityCenter;
  /** The number of rows that each watching page wants. */
  readonly #watchers = new Map<Page, number>();
  readonly #activityWatchers = new Set<Page>();
  /** Each publication holds all activities, and hundreds of sessions may change at once. */
  readonly #news = new CalmNews(() => this.#publish());
  readonly #stopWatching: () => void;
  #visible: ReadonlySet<string> = new Set();
  #lastActivities = "";
  #settling: ReturnType<typeof setTimeout> | undefined;

  constructor(options: SurfaceOptions) {
    const { windows } = options;
    this.#options = options;
    this.#windows = windows;
    this.#center = new AgentActivityCenter({
      notifier: options.notifier ?? SILENT,
      isAppActive: () => windows.isAppActive(),
      visibleSessions: () => this.#visible,
      onUnseenChanged: (count) => windows.showUnseen(count),
    });
    this.#stopWatching = this.#center.onChange(() => this.#news.tell());
  }

  ingest(push: BridgePush): void {
    this.#center.ingest(push);
  }

  forget(sessionId: string): void {
    this.#center.forget(sessionId);
  }

  follow(from: string, to: string): void {
    this.#center.follow(from, to);
  }

  taskFailed(runId: string, name: string, reason: string): void {
    this.#center.taskFailed(runId, name, reason);
  }

  /** Called whenever the agents' activity changes. */
  onChange(listener: () => void): () => void {
    return this.#center.onChange(listener);
  }

  snapshot(limit?: number): MenuBarSnapshot {
    return this.#center.snapshot(limit);
  }

  watch(page: Page, on: boolean, limit: number): void {
    if (on) this.#watchers.set(page, limit);
    else this.#watchers.delete(page);
    this.#center.setWatched(this.#watchers.size > 0);
  }

  watchActivity(page: Page, on: boolean): void {
    if (on) this.#activityWatchers.add(page);
    else this.#activityWatchers.delete(page);
  }

  activities() {
    return this.#center.paneActivities();
  }

  markAllSeen(): void {
    this.#center.markAllSeen();
  }

  activateApp(): void {
    this.#windows.activateApp();
  }

  sendIntent(intent: ShellIntent): void {
    this.#windows.sendIntent(intent);
  }

  setVisibleSessions(sessionIds: string[]): void {
    // The person has seen the sessions that give way, too.
    this.#center.settleVisible();
    this.#visible = new Set(sessionIds);
    this.#center.settleVisible();
  }

  /**
   * Called when the window gets the focus. Sessions that have been seen move in the list, so this waits: the click that
   * brings the window to the front may be on one of its rows.
   */
  settleVisible(): void {
    clearTimeout(this.#settling);
    this.#settling = setTimeout(() => this.#center.settleVisible(), SEEN_AFTER_MS);
  }

  languageChanged(): void {
    this.#center.languageChanged();
  }

  notifyPullRequest(notice: PullRequestNotice): void {
    this.#options.notifyPullRequest?.(notice);
  }

  dispose(): void {
    clearTimeout(this.#settling);
    this.#stopWatching();
    this.#news.end();
    this.#center.dispose();
    this.#watchers.clear();
    this.#activityWatchers.clear();
  }

  #publish(): void {
    this.#publishActivities();
    this.#publishSnapshots();
  }

  #publishActivities(): void {
    if (this.#activityWatchers.size === 0) return;
    const activities = this.activities();
    const text = JSON.stringify(activities);
    // Ticks of the clock only change elapsed times, which this text does not contain.
    if (text === this.#lastActivities) return;
    this.#lastActivities = text;
    for (const page of this.#activityWatchers) {
      if (!send(page, { kind: "activity", activities })) this.#activityWatchers.delete(page);
    }
  }

  #publishSnapshots(): void {
    if (this.#watchers.size === 0) return;
    const snapshots = new Map<number, MenuBarSnapshot>();
    for (const [page, limit] of this.#watchers) {
      const snapshot = snapshots.get(limit) ?? this.snapshot(limit);
      snapshots.set(limit, snapshot);
      if (!send(page, { kind: "sessions", snapshot })) this.#watchers.delete(page);
    }
    if (this.#watchers.size === 0) this.#center.setWatched(false);
  }
}

function send(page: Page, event: ShellEvent): boolean {
  if (page.destroyed) return false;
  page.send(SHELL_CHANNEL, event);
  return true;
}
