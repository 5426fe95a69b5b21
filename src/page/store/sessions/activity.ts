import { batch, type ReadonlySignal, signal } from "@preact/signals";
import { PALETTE_LIMIT } from "../../../shared/activity-texts/activity-lines.ts";
import type { MenuBarSnapshot, PaneActivity } from "../../../shared/protocol/shell-protocol.ts";
import type { Host } from "../../host/bridge.ts";

export interface Activity {
  /** Sessions of all projects that need the person or are running. */
  readonly now: ReadonlySignal<MenuBarSnapshot>;
  /** By session id, or by draft id until the session exists. */
  readonly activities: ReadonlySignal<Record<string, PaneActivity>>;
  /** Makes the host report activity from now on. */
  watch(): Promise<void>;
}

export function createActivity(host: Host): Activity {
  const now = signal<MenuBarSnapshot>(NOTHING_RUNS);
  const activities = signal<Record<string, PaneActivity>>({});
  host.onShellEvent((event) => {
    if (event.kind === "sessions") now.value = event.snapshot;
    if (event.kind === "activity") activities.value = event.activities;
  });
  return {
    now,
    activities,
    async watch() {
      const [rows, panes] = await Promise.all([
        host.request("app/shell/sessions", { watch: true, limit: PALETTE_LIMIT }),
        host.request("app/shell/activity", { watch: true }),
      ]);
      batch(() => {
        now.value = rows.snapshot;
        activities.value = panes.activities;
      });
    },
  };
}

const NOTHING_RUNS: MenuBarSnapshot = {
  sessions: [],
  total: 0,
  running: 0,
  unseen: 0,
  waiting: 0,
  unseenFailed: 0,
};
