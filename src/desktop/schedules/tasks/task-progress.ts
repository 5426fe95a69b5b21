import type { ScheduledTask } from "../../../shared/schedules/scheduled-tasks.ts";
import { nextRunAt } from "./task-schedule.ts";

/** The next time that is neither past nor used: no time runs twice, even when the clock is set back. */
export function nextUnusedTime(
  { schedule, timezone, lastScheduledAt }: Pick<ScheduledTask, "schedule" | "timezone" | "lastScheduledAt">,
  now: number,
): number | null {
  return nextRunAt(schedule, timezone, Math.max(now, lastScheduledAt ?? 0));
}

/** Uses up every time that is due by now, whether or not it ran. */
export function advanced(task: ScheduledTask, now: number): ScheduledTask {
  const { nextRunAt: due, lastScheduledAt = -1, remainingRuns } = task;
  if (due === null || due > now) return task;
  const next = {
    ...task,
    ...(remainingRuns === undefined
      ? { nextRunAt: nextUnusedTime(task, now) }
      : countedDown(task, due, remainingRuns, now)),
    lastScheduledAt: Math.max(lastScheduledAt, now),
    updatedAt: now,
  };
  return next.nextRunAt === null || next.remainingRuns === 0 ? completed(next, now) : next;
}

function countedDown(task: ScheduledTask, due: number, runs: number, now: number) {
  let time: number | null = due;
  let remainingRuns = runs;
  while (time !== null && time <= now && remainingRuns > 0) {
    if (time > (task.lastScheduledAt ?? -1)) remainingRuns -= 1;
    time = nextUnusedTime(task, time);
  }
  return { nextRunAt: time, remainingRuns };
}

function completed(task: ScheduledTask, now: number): ScheduledTask {
  return {
    ...task,
    enabled: false,
    nextRunAt: null,
    ...(task.remainingRuns !== undefined && { remainingRuns: 0 }),
    completedAt: task.completedAt ?? now,
  };
}

/** Ends a task that has nothing left to do. */
export function settled(task: ScheduledTask, now: number): ScheduledTask {
  const isOver =
    task.completedAt !== undefined || task.remainingRuns === 0 || (task.enabled && task.nextRunAt === null);
  return isOver ? completed(task, now) : task;
}
