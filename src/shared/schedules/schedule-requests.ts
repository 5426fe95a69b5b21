import type { Method, Nothing } from "../protocol/method.ts";
import type { ScheduledRun, ScheduledTask, ScheduledTaskInput, TaskSchedule } from "./scheduled-tasks.ts";

interface TaskPlace {
  id: string;
  /** The revision that the person saw. */
  revision: number;
}

export interface ScheduleMethods {
  /** The next times of a schedule that is being written. */
  "app/schedules/preview": Method<{ schedule: TaskSchedule; timezone: string }, { runs: number[] }>;
  /**
   * Includes deleted tasks, since their runs are still shown. `schedulerError` tells why no task runs: with `isPassing`
   * until that is over, else until the next start.
   */
  "app/schedules/list": Method<
    undefined,
    { tasks: ScheduledTask[]; runs: ScheduledRun[]; schedulerError: string | null; isPassing?: true }
  >;
  /** Newest first; without a task, the runs of all. */
  "app/schedules/runs": Method<{ taskId?: string }, { runs: ScheduledRun[] }>;
  "app/schedules/save": Method<{ input: ScheduledTaskInput }, { task: ScheduledTask }>;
  "app/schedules/delete": Method<TaskPlace, Nothing>;
  "app/schedules/setEnabled": Method<TaskPlace & { enabled: boolean }, { task: ScheduledTask }>;
  "app/schedules/runNow": Method<TaskPlace, { run: ScheduledRun }>;
  "app/schedules/cancelRun": Method<{ id: string }, Nothing>;
}
