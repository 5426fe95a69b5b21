/*
 * Gives an agent the operations to create, list and cancel schedules, limited to the conversation
 * it speaks in. Each operation first passes authorize, which checks the registry entry of the
 * session, and then works on the tasks that isOwned lets through. The store keeps tasks and runs;
 * the scheduler is told to plan again after a task is created or cancelled. followUp turns the
 * agent's short input into a full task that is tied to the same session and folder.
 */
import { getEntry } from "../../host/sessions/registry-store.ts";
import type { ScheduleToolHost, ScheduleToolInput } from "../../host/tools/schedule.ts";
import type { ToolContext } from "../../host/tools/session-tools.ts";
import { t } from "../../shared/language/ui-language.ts";
import {
  isActiveScheduledRun,
  type ScheduledTask,
  type ScheduledTaskInput,
  systemTimezone,
} from "../../shared/schedules/scheduled-tasks.ts";
import { cutText } from "../../shared/text/cut-text.ts";
import type { TaskScheduler } from "./task-scheduler.ts";
import { isSameProject } from "./tasks/saved-task.ts";
import type { ScheduledTaskStore } from "./tasks/task-store.ts";

const MINUTE_MS = 60_000;
const MAX_NAME = 200;
/** Each run is noted by itself: thousands that are due at once would hold up everybody. */
const MOST_PLANNED = 50;

interface ScheduleToolHostOptions {
  scheduler: TaskScheduler;
  store: ScheduledTaskStore;
  now?: () => number;
}

/** Lets the agent of a local conversation schedule that conversation's next requests, and nothing else. */
export function createScheduleToolHost({
  scheduler,
  store,
  now = Date.now,
}: ScheduleToolHostOptions): ScheduleToolHost {
  // Passing true also brings deleted tasks, so cancel can still find one and list can still show
  // its runs.
  const ownedTasks = (context: ToolContext) => store.listTasks(true).filter((task) => isOwned(task, context));
  return {
    async create(input, context, signal) {
      authorize(context, signal);
      scheduler.assertAvailable();
      // A turn that a schedule started may not plan more, or a task could keep renewing itself
      // without end. Plan mode is refused as well.
      if (context.scheduledRunId !== undefined || context.mode === "plan") {
        throw new Error(t("Este turno não pode criar agendamentos.", "This turn cannot create schedules."));
      }
      // Only tasks with a next run count, so finished or cancelled ones free their place. With 49
      // planned one more fits; with 50 the call is refused.
      if (ownedTasks(context).filter(({ nextRunAt }) => nextRunAt !== null).length >= MOST_PLANNED) {
        throw new Error(
          t(
            `Esta conversa já tem ${MOST_PLANNED} agendamentos. Cancele um antes.`,
            `This conversation already has ${MOST_PLANNED} schedules. Cancel one first.`,
          ),
        );
      }
      // One reading of the clock serves both the schedule and the saving: with a delay of 1
      // minute, runAt is exactly createdAt plus 60,000.
      const at = now();
      const task = store.saveTask(followUp(input, context, at), at);
      await scheduler.reschedule();
      return { task };
    },

    async list(context, signal) {
      authorize(context, signal);
      const tasks = ownedTasks(context);
      const ids = new Set(tasks.map(({ id }) => id));
      return { tasks, runs: store.listRuns().filter(({ taskId }) => ids.has(taskId)) };
    },

    async cancel(id, context, signal) {
      authorize(context, signal);
      if (!scheduler.ownsLock) {
        throw new Error(t("Os agendamentos ainda não estão prontos.", "Scheduling is not ready."));
      }
      const task = ownedTasks(context).find((owned) => owned.id === id);
      if (!task) {
        throw new Error(
          t("Agendamento não encontrado nesta conversa.", "Schedule not found in this conversation."),
        );
      }
      // A task that is already deleted is not deleted twice, but the steps below still run, so a
      // run of it that is still active gets stopped.
      if (task.deletedAt === undefined) store.deleteTask(id, task.revision, now());
      await scheduler.reschedule();
      // Runs are stopped only after the plan was renewed without the task. Each is awaited before
      // the next.
      for (const run of store.listRuns(id).filter(isActiveScheduledRun)) await scheduler.cancelRun(run.id);
      return { cancelled: true, id };
    },
  };
}

function authorize({ sessionId, cwd }: ToolContext, signal: AbortSignal): void {
  if (signal.aborted) {
    throw new Error(t("A operação de agendamento foi cancelada.", "The scheduling operation was cancelled."));
  }
  const entry = getEntry(sessionId);
  // An unknown session, a subagent, a session with a harness and a call from another project
  // folder all fall through to the error.
  if (entry && !entry.subagent && !entry.harness && isSameProject(entry.cwd, cwd)) return;
  throw new Error(
    t("A conversa não pode acessar estes agendamentos.", "This conversation cannot access these schedules."),
  );
}

/**
 * Owner and target must both be this session. A task that the person saved without an owner
 * therefore stays out of the agent's reach.
 */
const isOwned = (task: ScheduledTask, { sessionId, cwd }: ToolContext) =>
  task.ownerSessionId === sessionId &&
  task.targetSessionId === sessionId &&
  isSameProject(task.projectPath, cwd);

function followUp(input: ScheduleToolInput, context: ToolContext, now: number): ScheduledTaskInput {
  // Without a title, the prompt cut to MAX_NAME serves as the name.
  const { prompt, title = cutText(prompt, MAX_NAME), timezone = systemTimezone() } = input;
  const { sessionId, cwd, model, permissionMode } = context;
  return {
    ...{ name: title, prompt, projectPath: cwd, model, permissionMode, timezone, enabled: true },
    ...{ ownerSessionId: sessionId, targetSessionId: sessionId },
    ...("delayMinutes" in input
      ? { schedule: { frequency: "once", runAt: now + input.delayMinutes * MINUTE_MS } }
      : {
          schedule: { frequency: "interval", minutes: input.intervalMinutes, anchorAt: now },
          maxRuns: input.maxRuns,
        }),
  };
}
