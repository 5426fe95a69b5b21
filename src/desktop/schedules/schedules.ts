/*
 * Joins store, runner and scheduler into one subsystem of the desktop application. Requests of the
 * person and tools of the agent change tasks in the store, after which the scheduler plans again;
 * the runner carries out what is due and follows the pushes of the host to learn how a turn ended.
 * Runner and scheduler report to each other through callbacks, and changes are told to the
 * windows. Scheduling begins with start, not with the creation of the subsystem.
 */
import type { Subsystem } from "../../host/bridge/subsystem.ts";
import { scheduleTools } from "../../host/tools/schedule.ts";
import { t } from "../../shared/language/ui-language.ts";
import type { Requests } from "../../shared/protocol/requests.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { str } from "../../shared/text/json-values.ts";
import type { Desktop } from "../desktop.ts";
import { createScheduleToolHost } from "./schedule-tools.ts";
import { ScheduledTaskRunner } from "./task-runner.ts";
import { TaskScheduler } from "./task-scheduler.ts";
import { isWhole, previewRuns } from "./tasks/task-schedule.ts";
import { createScheduledTaskStore, type ScheduledTaskStore } from "./tasks/task-store.ts";

const MAX_ID = 512;

/** Runs the agent at set times. */
export function schedules({
  host,
  shell,
  surface,
  tell,
}: Pick<Desktop, "host" | "shell" | "surface" | "tell">): Subsystem {
  const store = createScheduledTaskStore();
  const runner = new ScheduledTaskRunner({
    ...{ host, store },
    // The scheduler is declared further down, because it needs the runner. Naming it here works
    // only since these callbacks run later; calling one during construction would throw.
    changed: () => scheduler.changed(),
    failed(error) {
      console.error("[schedules] could not persist run:", error);
      // A run that can't be written down takes the whole scheduler out of service, as its records
      // no longer match what happened.
      scheduler.fail(error);
    },
    notBegun({ id, taskId, error = "" }) {
      // If the task is no longer in the plain list, there is no name to show and no notice is
      // given.
      const task = store.listTasks().find((known) => known.id === taskId);
      if (task) surface.taskFailed(id, task.name, error);
    },
  });
  const scheduler: TaskScheduler = new TaskScheduler({
    ...{ runner, store },
    changed: () => tell({ kind: "schedules-changed" }),
    failed: (error) => console.error("[schedules] scheduler unavailable:", errorMessage(error)),
  });
  let stopPower: (() => void) | undefined;
  return {
    requests: scheduleRequests(scheduler, store),
    tools: scheduleTools(createScheduleToolHost({ scheduler, store })),
    keeper: {
      // The store answers whether it changed anything, and only then is a new plan made. The same
      // goes for the two below.
      forget: (sessionId) => store.pauseTasksOf(sessionId) && scheduler.reschedule(),
      // With since, only tasks planned from that moment on are paused; those from earlier requests
      // of the conversation go on.
      withdraw: (sessionId, since) => store.pauseTasksOf(sessionId, since) && scheduler.reschedule(),
      move: (from, to) => store.moveSession(from, to) && scheduler.reschedule(),
    },
    /** Stopping or deleting a conversation also stops the scheduled run in it. */
    async take(method, { sessionId }) {
      if (method !== "agent/cancel" && method !== "sessions/delete") return undefined;
      const isStopped = await scheduler.cancelSession(str(sessionId));
      // Deleting a conversation gets undefined even when a run was stopped, because the deletion
      // itself is not done here. A cancel counts as answered only if there was a scheduled run to
      // stop.
      return isStopped && method === "agent/cancel" ? {} : undefined;
    },
    hear: (push) => runner.ingest(push),
    async start() {
      await scheduler.start();
      stopPower = shell.onPower((event) => {
        // Any event other than suspend plans again, and skipMissed keeps runs that fell into the
        // sleep from all starting at once.
        if (event === "suspend") scheduler.suspend();
        else void scheduler.reschedule({ skipMissed: true });
      });
    },
    // Without a tray icon the person could neither open a window again nor stop what runs.
    keepsAlive: () => scheduler.shouldKeepAlive() && shell.hasTrayIcon(),
    dispose() {
      // The power events go first, so none of them can plan again while the scheduler shuts down.
      // Before start there is nothing to unsubscribe.
      stopPower?.();
      return scheduler.dispose();
    },
  };
}

function scheduleRequests(scheduler: TaskScheduler, store: ScheduledTaskStore) {
  // Turns the error into text, so that the list still answers with its tasks and runs when
  // scheduling is unavailable, and can show the reason.
  const unavailability = () => {
    try {
      scheduler.assertAvailable();
      return null;
    } catch (error) {
      return errorMessage(error);
    }
  };
  /** Changes a task, and then plans the next runs again. */
  const change = async <T>(act: () => T): Promise<T> => {
    // Comes before the change: an unavailable scheduler must not leave a stored task that nobody
    // plans. If act throws, the plan stays as it was.
    scheduler.assertAvailable();
    const answer = act();
    await scheduler.reschedule();
    return answer;
  };
  return {
    "app/schedules/preview": ({ schedule, timezone }) => ({ runs: previewRuns(schedule, timezone) }),
    "app/schedules/list": () => ({
      tasks: store.listTasks(true),
      runs: store.listRuns(),
      schedulerError: unavailability(),
      ...(scheduler.triesAgain && { isPassing: true as const }),
    }),
    "app/schedules/runs": ({ taskId }) => ({
      runs: store.listRuns(taskId === undefined ? undefined : identifier(taskId)),
    }),
    "app/schedules/save": ({ input }) => change(() => ({ task: store.saveTask(input) })),
    "app/schedules/delete": ({ id, revision }) =>
      change(() => {
        store.deleteTask(identifier(id), readRevision(revision));
        return {};
      }),
    "app/schedules/setEnabled": ({ id, enabled, revision }) =>
      change(() => {
        // The value comes from outside, so its type is checked at run time: the text "true" is
        // refused and not taken as a yes.
        if (typeof enabled !== "boolean") {
          throw new Error(t("Estado de agendamento inválido.", "Invalid schedule enabled state."));
        }
        return { task: store.setTaskEnabled(identifier(id), enabled, readRevision(revision)) };
      }),
    "app/schedules/runNow": async ({ id, revision }) => {
      // Does not go through change, because starting a run by hand leaves the task and its
      // revision as they are.
      scheduler.assertAvailable();
      return { run: await scheduler.runNow(identifier(id), readRevision(revision)) };
    },
    "app/schedules/cancelRun": async ({ id }) => {
      // Stopping asks for no available scheduler, unlike the requests that change or start
      // something.
      await scheduler.cancelRun(identifier(id));
      return {};
    },
  } satisfies Requests;
}

function identifier(value: unknown): string {
  // Blank text is refused, but a good value is returned untrimmed, as it must match the stored one
  // exactly. 512 characters pass, 513 do not.
  if (typeof value === "string" && value.trim() !== "" && value.length <= MAX_ID) return value;
  throw new Error(t("Identificador de agendamento inválido.", "Invalid schedule identifier."));
}

function readRevision(value: unknown): number {
  // Revisions count from 1, so 0, 1.5 and the text "1" are refused.
  if (isWhole(value, 1, Number.MAX_SAFE_INTEGER)) return value;
  throw new Error(t("Revisão de agendamento inválida.", "Invalid schedule revision."));
}
