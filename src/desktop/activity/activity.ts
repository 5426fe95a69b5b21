import {
  type ActivityStats,
  notificationLine,
  summaryLine,
} from "../../shared/activity-texts/activity-lines.ts";
import { iconFor } from "../../shared/activity-texts/tool-texts.ts";
import type { ActivityState, PaneActivity } from "../../shared/protocol/shell-protocol.ts";

/** A function, since the language may change after the run. */
export type Wording = () => string;

/** The visible state of a session's last run. */
export interface Activity {
  state: ActivityState;
  label: Wording;
  /** Null for the icon of the state. */
  icon: string | null;
  startedAt: number | null;
  stats: ActivityStats;
  title: string;
}

export const noStats = (): ActivityStats => ({ seconds: 0, files: 0, commands: 0, tokens: 0 });
export const isLive = (state?: ActivityState) => state === "running" || state === "waiting";
export const hasEnded = (state: ActivityState) => state === "finished" || state === "failed";

/** Whether the change is visible. */
export function changes(current: Activity, { stats, label, ...change }: Partial<Activity>): boolean {
  const changedStats =
    stats &&
    (Object.keys(stats) as (keyof ActivityStats)[]).some((name) => stats[name] !== current.stats[name]);
  return (
    changedStats === true ||
    (label !== undefined && label() !== current.label()) ||
    (Object.keys(change) as (keyof typeof change)[]).some((name) => change[name] !== current[name])
  );
}

/** A summary of an ended run in one line; "" if it has done nothing. */
export const receiptOf = ({ state, stats }: Activity): string =>
  hasEnded(state) && hasWork(stats) ? notificationLine(stats) : "";

export const paneActivity = ({ state, label, icon, stats }: Activity, unseen: boolean): PaneActivity => ({
  ...{ state, unseen },
  label: label(),
  icon: icon ?? iconFor(state),
  summary: hasEnded(state) && hasWork(stats) ? summaryLine(stats) : "",
});

const hasWork = ({ files, commands, tokens }: ActivityStats) => files + commands + tokens > 0;
