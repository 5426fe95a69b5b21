/*
 * Decides whether unknown values are valid inputs, tasks and runs, and reads the stored file all
 * or nothing. Small test makers build one table of tests for each shape, and `matches` applies a
 * table to a value field by field. What a single field cannot show comes after that in
 * `readTaskFile`: unique ids, runs that belong to a task, and fields of a task that agree with
 * each other. These later checks rely on the shapes being right, so the order matters.
 */
import { isAbsolute } from "node:path";
import {
  isActiveScheduledRun,
  MAX_SCHEDULE_INTERVAL_MINUTES,
  MAX_SCHEDULE_RUNS,
  SCHEDULED_RUN_STATUSES,
  type ScheduledRun,
  type ScheduledTask,
  type ScheduledTaskInput,
  type TaskSchedule,
} from "../../../shared/schedules/scheduled-tasks.ts";
import { isPermissionMode } from "../../../shared/settings/permission-modes.ts";
import { asArray, asRecord } from "../../../shared/text/json-values.ts";
import { isInstant, isWhole, validateSchedule } from "./task-schedule.ts";

/** The whole content of the file. Tasks and runs are in the order in which they were made. */
export interface ScheduledTaskFile {
  version: 1;
  tasks: readonly ScheduledTask[];
  runs: readonly ScheduledRun[];
}

type Test = (value: unknown) => boolean;
/** One for each field, optional ones too. */
type Tests<Fields> = Record<Fields extends unknown ? keyof Fields : never, Test>;

/** Whether each of these fields passes its test; other fields are allowed. */
function matches(value: unknown, fields: Readonly<Record<string, Test>>): boolean {
  // A missing field reaches its test as undefined, so it passes only where the test is made with
  // `optional`.
  const record = asRecord(value);
  return record !== null && Object.entries(fields).every(([name, test]) => test(record[name]));
}

const optional =
  (test: Test): Test =>
  (value) =>
    value === undefined || test(value);
/**
 * Null has to be written out: a field that is absent still goes to the inner test.
 */
const orNull =
  (test: Test): Test =>
  (value) =>
    value === null || test(value);
const oneOf =
  (...values: readonly unknown[]): Test =>
  (value) =>
    values.includes(value);
const whole =
  (least: number, most = Number.MAX_SAFE_INTEGER): Test =>
  (value) =>
    isWhole(value, least, most);
const text =
  (least: number, most = Number.POSITIVE_INFINITY): Test =>
  (value) =>
    typeof value === "string" && value.length >= least && value.length <= most;
/**
 * The limits count the text without its outer spaces, but the value stays as it is;
 * `normalizeInput` does the trimming.
 */
const trimmed =
  (least: number, most: number): Test =>
  (value) =>
    typeof value === "string" && text(least, most)(value.trim());
const flag: Test = (value) => typeof value === "boolean";
/**
 * The length test comes first, because `isAbsolute` throws for anything but a string.
 */
const folder: Test = (value) => text(1, 4096)(value) && isAbsolute(value as string);

/**
 * Tests each field by itself. Which fields a frequency needs is left to `validateSchedule`, so an
 * "interval" without `minutes` passes here and fails there.
 */
const SCHEDULE = {
  frequency: oneOf("once", "interval", "hourly", "daily", "weekly"),
  runAt: optional(isInstant),
  minutes: optional(whole(1, MAX_SCHEDULE_INTERVAL_MINUTES)),
  anchorAt: optional(isInstant),
  minute: optional(whole(0, 59)),
  hour: optional(whole(0, 23)),
  weekday: optional(whole(0, 6)),
} satisfies Tests<TaskSchedule>;
/** `normalizeInput` takes over each of these by its name. */
const CONTENT = {
  name: trimmed(1, 200),
  prompt: text(0, 100_000),
  projectPath: orNull(folder),
  model: trimmed(0, 500),
  permissionMode: isPermissionMode,
  schedule: (value: unknown) => matches(value, SCHEDULE),
  timezone: text(0),
  enabled: flag,
  maxRuns: optional(whole(1, MAX_SCHEDULE_RUNS)),
  targetSessionId: optional(trimmed(1, 200)),
  ownerSessionId: optional(trimmed(1, 200)),
};
const INPUT = {
  ...CONTENT,
  id: optional(text(1, 200)),
  revision: optional(whole(1)),
} satisfies Tests<ScheduledTaskInput>;
/**
 * Any string passes as `cron`; `hasDerivedCron` later compares it with the schedule. A blank
 * prompt passes too, since `isConsistent` allows it for deleted tasks.
 */
const TASK = {
  ...CONTENT,
  id: text(1),
  revision: whole(1),
  cron: text(0),
  nextRunAt: orNull(isInstant),
  createdAt: isInstant,
  updatedAt: isInstant,
  deletedAt: optional(isInstant),
  remainingRuns: optional(whole(0, MAX_SCHEDULE_RUNS)),
  completedAt: optional(isInstant),
  lastScheduledAt: optional(isInstant),
} satisfies Tests<ScheduledTask>;
const RUN = {
  id: text(1),
  taskId: text(0),
  revision: whole(1),
  projectPath: orNull(folder),
  manual: flag,
  scheduledAt: isInstant,
  sessionId: orNull(text(0)),
  turnId: optional(text(0)),
  status: oneOf(...SCHEDULED_RUN_STATUSES),
  createdAt: isInstant,
  updatedAt: isInstant,
  startedAt: orNull(isInstant),
  finishedAt: orNull(isInstant),
  error: optional(text(0)),
  skipReason: optional(oneOf("schedule-overlap", "project-overlap", "session-overlap")),
} satisfies Tests<ScheduledRun>;

/**
 * `CONTENT` lets an empty prompt through for the sake of deleted tasks, so an input needs this
 * extra test.
 */
export const isTaskInput = (value: unknown): value is ScheduledTaskInput =>
  matches(value, INPUT) && (value as ScheduledTaskInput).prompt.trim() !== "";
export const isRun = (value: unknown): value is ScheduledRun => matches(value, RUN);
const isTask = (value: unknown): value is ScheduledTask => matches(value, TASK);

/** The file's content, or null when any part of it is malformed. */
export function readTaskFile(value: unknown): ScheduledTaskFile | null {
  const file = asRecord(value);
  const tasks = asArray(file?.tasks);
  const runs = asArray(file?.runs);
  // A missing list fails here as well, since `!undefined` is true; an empty list passes.
  if (file?.version !== 1 || !tasks?.every(isTask) || !runs?.every(isRun)) return null;
  // A set drops repeated ids, so a smaller size reveals them. `TaskFileDraft` keys its maps by id
  // and would lose one of two equal entries.
  const ids = new Set(tasks.map(({ id }) => id));
  if (ids.size < tasks.length || !tasks.every(isConsistent)) return null;
  if (new Set(runs.map(({ id }) => id)).size < runs.length) return null;
  // A run has no end time exactly as long as it is active, and its task must still be in the file,
  // even if marked as deleted.
  if (!runs.every((run) => ids.has(run.taskId) && isActiveScheduledRun(run) === (run.finishedAt === null))) {
    return null;
  }
  // Other top-level fields of the file are carried along, so writing the content back keeps them.
  return { ...file, version: 1, tasks: withConsumedRuns(tasks, runs), runs };
}

/**
 * The state that `settled` and `advanced` leave behind: a limit and its remainder come together,
 * no runs left means completed, and completed means disabled. A next time exists exactly while the
 * task is enabled and not deleted. For example, `maxRuns` 3 with `remainingRuns` 0 needs
 * `completedAt`, `enabled` false and `nextRunAt` null.
 */
function isConsistent(task: ScheduledTask): boolean {
  const { maxRuns, remainingRuns, completedAt, deletedAt, enabled, nextRunAt } = task;
  const { frequency } = task.schedule;
  const isLive = enabled && deletedAt === undefined;
  return (
    hasDerivedCron(task) &&
    (frequency !== "once" || maxRuns === 1) &&
    (frequency !== "interval" || maxRuns !== undefined) &&
    (maxRuns === undefined) === (remainingRuns === undefined) &&
    (remainingRuns ?? 0) <= (maxRuns ?? 0) &&
    (remainingRuns !== 0 || completedAt !== undefined) &&
    (completedAt === undefined || !enabled) &&
    isLive === (nextRunAt !== null) &&
    (task.prompt.trim() !== "" || deletedAt !== undefined)
  );
}

/**
 * `validateSchedule` throws for a bad shape or an unknown zone. That counts as inconsistent, and
 * `readTaskFile` then gives null for the whole file.
 */
function hasDerivedCron({ schedule, timezone, cron }: ScheduledTask): boolean {
  try {
    return validateSchedule(schedule, timezone).cron === cron;
  } catch {
    return false;
  }
}

/** Marks the times of all runs as used, in case only the run and not its task could be stored. */
function withConsumedRuns(tasks: readonly ScheduledTask[], runs: readonly ScheduledRun[]): ScheduledTask[] {
  const consumed = new Map<string, number>();
  for (const { taskId, scheduledAt, manual } of runs) {
    // A manual run does not use up a planned time.
    if (!manual) consumed.set(taskId, Math.max(scheduledAt, consumed.get(taskId) ?? 0));
  }
  return tasks.map((task) => {
    const last = consumed.get(task.id);
    // -1 lies below every valid instant, so a run at instant 0 still counts. With 1000 in the task
    // and runs at 3000 and 2000, the task gets 3000; a task that is already as far is returned
    // unchanged.
    return last === undefined || last <= (task.lastScheduledAt ?? -1)
      ? task
      : { ...task, lastScheduledAt: last };
  });
}
