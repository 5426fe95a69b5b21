import { batch, type ReadonlySignal, signal } from "@preact/signals";
import {
  isActiveScheduledRun,
  type ScheduledRun,
  type ScheduledTask,
} from "../../../shared/schedules/scheduled-tasks.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import type { Host } from "../../host/bridge.ts";
import type { TaskDraft } from "./task-draft.ts";

export interface ScheduleList {
  /** Null until they are read. */
  readonly tasks: ReadonlySignal<readonly ScheduledTask[] | null>;
  /** Newest first. */
  readonly runs: ReadonlySignal<readonly ScheduledRun[]>;
  /** Why nothing runs, or why nothing can be shown. */
  readonly problem: ReadonlySignal<string | null>;
  /** What is written and not saved, by task; it outlives a look at something else. */
  readonly drafts: Map<string, TaskDraft>;
  read(): Promise<void>;
  /** Keeps all of it fresh until the answered function is called. */
  watch(): () => void;
}

/** What each task did last. A run that goes on says more than those that are skipped because of it. */
export function lastRuns(newestFirst: readonly ScheduledRun[]): ReadonlyMap<string, ScheduledRun> {
  const runs = [...newestFirst.toReversed(), ...newestFirst.filter(isActiveScheduledRun)];
  return new Map(runs.map((run) => [run.taskId, run]));
}

const lists = new WeakMap<Host, ScheduleList>();

export function scheduleList(host: Host): ScheduleList {
  const list = lists.get(host) ?? createList(host);
  lists.set(host, list);
  return list;
}

function createList(host: Host): ScheduleList {
  const tasks = signal<readonly ScheduledTask[] | null>(null);
  const runs = signal<readonly ScheduledRun[]>([]);
  const problem = signal<string | null>(null);
  let watchers = 0;
  let reading: Promise<void> | undefined;
  let isOutdated = false;

  const readOnce = async () => {
    isOutdated = false;
    try {
      const answer = await host.request("app/schedules/list");
      batch(() => {
        tasks.value = answer.tasks.filter(({ deletedAt }) => deletedAt === undefined);
        runs.value = answer.runs;
        problem.value = answer.schedulerError;
      });
    } catch (error) {
      problem.value = errorMessage(error);
    }
  };
  /** A run tells of many changes at once: what comes during a reading is read together. */
  const readAll = async () => {
    do await readOnce();
    while (isOutdated);
    reading = undefined;
  };
  const read = () => {
    isOutdated = true;
    reading ??= readAll();
    return reading;
  };
  host.onShellEvent(({ kind }) => {
    if (kind === "schedules-changed" && watchers > 0) void read();
  });
  return {
    ...{ tasks, runs, problem, read },
    drafts: new Map(),
    watch() {
      watchers += 1;
      void read();
      return () => {
        watchers -= 1;
      };
    },
  };
}
