import type { PermissionMode } from "../settings/settings.ts";

export const MAX_SCHEDULE_RUNS = 1000;
export const MAX_SCHEDULE_INTERVAL_MINUTES = 525_600;

export const systemTimezone = () => new Intl.DateTimeFormat().resolvedOptions().timeZone;

export const SCHEDULED_RUN_STATUSES = [
  "claimed",
  "running",
  "needs-attention",
  "succeeded",
  "failed",
  "cancelled",
  "skipped",
  "interrupted",
] as const;
export type ScheduledRunStatus = (typeof SCHEDULED_RUN_STATUSES)[number];

/** All other states are final. */
const ACTIVE_SCHEDULED_RUN_STATUSES: readonly ScheduledRunStatus[] = [
  "claimed",
  "running",
  "needs-attention",
];

/** When a task runs. Times of day are those of the task's time zone; instants are milliseconds since 1970. */
export type TaskSchedule =
  | { frequency: "once"; runAt: number }
  /** Counts elapsed time, independent of changes of the clock. */
  | { frequency: "interval"; minutes: number; anchorAt: number }
  | { frequency: "hourly"; minute: number }
  | { frequency: "daily"; minute: number; hour: number }
  /** 0 is Sunday. */
  | { frequency: "weekly"; minute: number; hour: number; weekday: number };

export interface ScheduledTaskInput {
  /** Set together with `revision` to change an existing task. */
  id?: string;
  revision?: number;
  name: string;
  prompt: string;
  /** Null to give each run a folder of its own. */
  projectPath: string | null;
  /** "" for the harness's default. */
  model: string;
  permissionMode: PermissionMode;
  schedule: TaskSchedule;
  timezone: string;
  enabled: boolean;
  /** How many occurrences there are in all. */
  maxRuns?: number;
  /** The conversation that every run continues. */
  targetSessionId?: string;
  /** The conversation whose agent created the task. */
  ownerSessionId?: string;
}

export interface ScheduledTask extends Omit<ScheduledTaskInput, "id" | "revision"> {
  id: string;
  revision: number;
  cron: string;
  /** Null when no run is planned: the task is paused, completed or deleted. */
  nextRunAt: number | null;
  createdAt: number;
  updatedAt: number;
  deletedAt?: number;
  remainingRuns?: number;
  completedAt?: number;
  /** Times up to this one are used and never run again. */
  lastScheduledAt?: number;
}

export type ScheduledRunSkipReason = "schedule-overlap" | "project-overlap" | "session-overlap";

export interface ScheduledRun {
  id: string;
  taskId: string;
  revision: number;
  projectPath: string | null;
  /** Started by hand. */
  manual: boolean;
  scheduledAt: number;
  sessionId: string | null;
  turnId?: string;
  status: ScheduledRunStatus;
  createdAt: number;
  updatedAt: number;
  startedAt: number | null;
  finishedAt: number | null;
  error?: string;
  skipReason?: ScheduledRunSkipReason;
}

export const isActiveScheduledRun = ({ status }: Pick<ScheduledRun, "status">): boolean =>
  ACTIVE_SCHEDULED_RUN_STATUSES.includes(status);
