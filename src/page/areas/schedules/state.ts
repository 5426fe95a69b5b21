import { batch, type ReadonlySignal, signal } from "@preact/signals";
import type { ScheduledRun, ScheduledTask } from "../../../shared/schedules/scheduled-tasks.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import type { Host } from "../../host/bridge.ts";
import { onePer } from "../../store/one-per.ts";
import { repeatedRead } from "../../store/repeated-read.ts";

export interface ScheduleList {
  /** Null until they have been read. */
  readonly tasks: ReadonlySignal<readonly ScheduledTask[] | null>;
  /** Newest first. */
  readonly runs: ReadonlySignal<readonly ScheduledRun[]>;
  /** Why no task runs, or why none can be shown. */
  readonly problem: ReadonlySignal<string | null>;
  /** Whether the problem may end by itself. */
  readonly isPassing: ReadonlySignal<boolean>;
  read(): Promise<void>;
  /** Keeps everything up to date until the answered function is called. */
  watch(): () => void;
}

/** The last run of each task. A real run is preferred to those skipped because of it. */
export function lastRuns(newestFirst: readonly ScheduledRun[]): ReadonlyMap<string, ScheduledRun> {
  const endOf = ({ finishedAt }: ScheduledRun) => finishedAt ?? Number.POSITIVE_INFINITY;
  const runs = newestFirst.toReversed().toSorted((one, other) => endOf(one) - endOf(other));
  return new Map(runs.map((run) => [run.taskId, run]));
}

export const scheduleList = onePer(createList);

function createList(host: Host): ScheduleList {
  const tasks = signal<readonly ScheduledTask[] | null>(null);
  const runs = signal<readonly ScheduledRun[]>([]);
  const problem = signal<string | null>(null);
  const isPassing = signal(false);
  let watchers = 0;

  /** One run reports many changes at once. */
  const read = repeatedRead(async () => {
    try {
      const answer = await host.request("app/schedules/list");
      batch(() => {
        tasks.value = answer.tasks.filter(({ deletedAt }) => deletedAt === undefined);
        runs.value = answer.runs;
        problem.value = answer.schedulerError;
        isPassing.value = answer.isPassing === true;
      });
    } catch (error) {
      problem.value = errorMessage(error);
    }
  });
  host.onShellEvent(({ kind }) => {
    if (kind === "schedules-changed" && watchers > 0) void read();
  });
  return {
    ...{ tasks, runs, problem, isPassing, read },
    watch() {
      watchers += 1;
      void read();
      return () => {
        watchers -= 1;
      };
    },
  };
}
