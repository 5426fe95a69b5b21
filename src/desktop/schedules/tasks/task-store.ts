import { randomUUID } from "node:crypto";
import { join } from "node:path";
import type { Finished } from "../../../host/state/file-lock.ts";
import {
  MAX_JSON_FILE_BYTES,
  readJsonResult,
  withJsonFileLock,
  writeJson,
} from "../../../host/state/json-file.ts";
import { storeRoot, writeFailure } from "../../../host/state/state-directory.ts";
import { t } from "../../../shared/language/ui-language.ts";
import {
  isActiveScheduledRun,
  type ScheduledRun,
  type ScheduledRunSkipReason,
  type ScheduledTask,
} from "../../../shared/schedules/scheduled-tasks.ts";
import { isSameProject, normalizeInput, requireUnfinished, savedTask } from "./saved-task.ts";
import { isRun, readTaskFile, type ScheduledTaskFile } from "./task-file.ts";
import { TaskFileDraft } from "./task-file-draft.ts";
import { assertRoom, fitted } from "./task-history.ts";
import { advanced, nextUnusedTime, settled } from "./task-progress.ts";
import { isInstant } from "./task-schedule.ts";

/** If a run can't be noted, all scheduling stops. */
const ROOM_FOR_RUNS = MAX_JSON_FILE_BYTES / 8;
/** Agents plan without asking, and may not keep the person from it. */
const ROOM_FOR_PERSON = MAX_JSON_FILE_BYTES / 2;

const EMPTY: ScheduledTaskFile = { version: 1, tasks: [], runs: [] };

interface RunClaim {
  taskId: string;
  revision: number;
  scheduledAt: number;
  manual?: boolean;
}

export type RunPatch = Partial<
  Pick<ScheduledRun, "sessionId" | "turnId" | "status" | "startedAt" | "finishedAt" | "error" | "skipReason">
>;

export type ScheduledTaskStore = ReturnType<typeof createScheduledTaskStore>;

/**
 * Tasks and their latest runs in one file, which only this store writes. Every change is one step under the file's
 * lock: one that fails leaves the file as it was, and a file that can't be understood is never written over.
 */
export function createScheduledTaskStore({
  root = storeRoot,
  now: clock = Date.now,
}: {
  root?: () => string;
  now?: () => number;
} = {}) {
  const file = () => join(root(), "scheduled-tasks.json");
  /** The result of the last read, valid as long as the file does not change. */
  let known: { value: unknown; content: ScheduledTaskFile | null } | undefined;

  function read(): { content: ScheduledTaskFile; version: string | null } {
    const result = readJsonResult(file());
    if (result.status === "missing") return { content: EMPTY, version: null };
    if (result.status === "ok") {
      if (!known || known.value !== result.value)
        known = { value: result.value, content: readTaskFile(result.value) };
      if (known.content) return { content: known.content, version: result.version };
    }
    throw new Error(
      t(
        "O arquivo de agendamentos está corrompido. Ele não foi alterado.",
        "The scheduled tasks file is corrupt. It has not been changed.",
      ),
    );
  }

  function change<T>(edit: (draft: TaskFileDraft) => Finished<T>): T {
    const target = file();
    return withJsonFileLock<T>(target, () => {
      const { content, version } = read();
      const draft = new TaskFileDraft(content);
      const answer = edit(draft);
      if (draft.isChanged && !writeJson(target, fitted(draft.content()), version)) {
        throw writeFailure(t("Não foi possível salvar os agendamentos.", "Could not save scheduled tasks."));
      }
      return answer;
    });
  }

  return {
    get file() {
      return file();
    },

    listTasks(includeDeleted = false): ScheduledTask[] {
      return read().content.tasks.filter(({ deletedAt }) => includeDeleted || deletedAt === undefined);
    },

    /** Newest first. */
    listRuns(taskId?: string): ScheduledRun[] {
      return read()
        .content.runs.filter((run) => taskId === undefined || run.taskId === taskId)
        .reverse()
        .sort((one, other) => other.createdAt - one.createdAt);
    },

    saveTask(input: unknown, now = clock()): ScheduledTask {
      const wanted = normalizeInput(input);
      return change<ScheduledTask>((draft) => {
        const task = savedTask(wanted, draft, now);
        draft.put(task);
        const isAgents = wanted.ownerSessionId !== undefined && wanted.id === undefined;
        assertRoom(draft.content(), isAgents ? ROOM_FOR_PERSON : ROOM_FOR_RUNS);
        return task;
      });
    },

    deleteTask(id: string, revision: number, now = clock()): void {
      change<void>((draft) => {
        const task = draft.task(id, revision);
        const end = { enabled: false, nextRunAt: null, deletedAt: now, updatedAt: now, prompt: "" };
        draft.put({ ...task, ...end, revision: task.revision + 1 });
      });
    },

    setTaskEnabled(id: string, enabled: boolean, revision: number, now = clock()): ScheduledTask {
      if (typeof enabled !== "boolean") {
        throw new Error(t("Estado do agendamento inválido.", "Invalid schedule state."));
      }
      return change<ScheduledTask>((draft) => {
        const previous = draft.task(id, revision);
        if (enabled) requireUnfinished(previous);
        const task = advanced(previous, now);
        const next = settled(
          {
            ...{ ...task, enabled, revision: task.revision + 1, updatedAt: now },
            nextRunAt: enabled ? nextUnusedTime(task, now) : null,
          },
          now,
        );
        draft.put(next);
        return next;
      });
    },

    /** Takes one time of a task for a run; undefined when another process has taken it or the task has changed. */
    claimRun({ taskId, revision, scheduledAt, manual = false }: RunClaim, now = clock()) {
      if (!isInstant(scheduledAt) || typeof manual !== "boolean") {
        throw new Error(t("Reserva de execução inválida.", "Invalid run claim."));
      }
      return change<ScheduledRun | undefined>((draft) => {
        const task = draft.tasks.get(taskId);
        if (!task || task.deletedAt !== undefined || task.revision !== revision) return undefined;
        const isDue = task.enabled && task.nextRunAt === scheduledAt && scheduledAt <= now;
        if (!manual && !isDue) return undefined;
        const id = manual ? randomUUID() : `${taskId}:${scheduledAt}`;
        const isUsed = draft.runs.has(id) || (!manual && scheduledAt <= (task.lastScheduledAt ?? -1));
        if (!manual) draft.put(advanced(task, now));
        if (isUsed) return undefined;
        const skipReason = overlapOf(task, [...draft.runs.values()].filter(isActiveScheduledRun));
        const { projectPath } = task;
        const run: ScheduledRun = {
          ...{ id, taskId, revision, projectPath, manual, scheduledAt, sessionId: null },
          status: skipReason ? "skipped" : "claimed",
          ...{ createdAt: now, updatedAt: now, startedAt: null },
          finishedAt: skipReason ? now : null,
          ...(skipReason && { skipReason }),
        };
        draft.putRun(run);
        return run;
      });
    },

    /** Changes a run. Once it is over, only its session and turn can still be added. */
    updateRun(id: string, patch: RunPatch, now = clock()): ScheduledRun | undefined {
      return change<ScheduledRun | undefined>((draft) => {
        const run = draft.runs.get(id);
        if (!run) return undefined;
        const { sessionId = run.sessionId, turnId = run.turnId } = patch;
        const wanted = isActiveScheduledRun(run)
          ? { ...run, ...patch }
          : { ...run, sessionId, ...(turnId !== undefined && { turnId }) };
        const next = { ...withTimes(wanted, now), updatedAt: now };
        if (!isRun(next)) {
          throw new Error(t("Atualização de execução inválida.", "Invalid run update."));
        }
        draft.putRun(next);
        return next;
      });
    },

    /** Ends the runs that an earlier process left open. */
    recoverInterruptedRuns(now = clock()): number {
      if (!read().content.runs.some(isActiveScheduledRun)) return 0;
      return change<number>((draft) => {
        const left = [...draft.runs.values()].filter(isActiveScheduledRun);
        for (const run of left) {
          draft.putRun({ ...run, status: "interrupted", finishedAt: now, updatedAt: now });
        }
        return left.length;
      });
    },

    /** Uses up, without running them, all times that are due. Answers whether there were any. */
    advanceTasks(now = clock()): boolean {
      const isDue = ({ nextRunAt }: ScheduledTask) => nextRunAt !== null && nextRunAt <= now;
      // Most of the time nothing is due, and then no lock is needed.
      if (!read().content.tasks.some(isDue)) return false;
      return change<boolean>((draft) => {
        const due = [...draft.tasks.values()].filter(isDue);
        for (const task of due) draft.put(advanced(task, now));
        return due.length > 0;
      });
    },

    /** Moves a conversation's tasks to its new id. Answers whether there are any. */
    moveSession(from: string, to: string, now = clock()): boolean {
      const isOf = (task: ScheduledTask) => task.targetSessionId === from || task.ownerSessionId === from;
      const hasRun = ({ sessionId }: ScheduledRun) => sessionId === from;
      const { tasks, runs } = read().content;
      if (!tasks.some(isOf) && !runs.some(hasRun)) return false;
      return change<boolean>((draft) => {
        for (const task of [...draft.tasks.values()].filter(isOf)) {
          draft.put({
            ...{ ...task, revision: task.revision + 1, updatedAt: now },
            ...(task.targetSessionId === from && { targetSessionId: to }),
            ...(task.ownerSessionId === from && { ownerSessionId: to }),
          });
        }
        for (const run of [...draft.runs.values()].filter(hasRun)) draft.putRun({ ...run, sessionId: to });
        return draft.isChanged;
      });
    },

    /**
     * Pauses the tasks that belong to a deleted conversation; with `since`, only those that its agent has planned from
     * then on. Answers whether there were any.
     */
    pauseTasksOf(sessionId: string, since?: number, now = clock()): boolean {
      const isMeant = ({ ownerSessionId, createdAt }: ScheduledTask) =>
        since === undefined || (ownerSessionId === sessionId && createdAt >= since);
      const isOver = (task: ScheduledTask) =>
        task.enabled && task.targetSessionId === sessionId && isMeant(task);
      if (!read().content.tasks.some(isOver)) return false;
      return change<boolean>((draft) => {
        for (const task of [...draft.tasks.values()].filter(isOver)) {
          const pause = { enabled: false, nextRunAt: null, revision: task.revision + 1, updatedAt: now };
          draft.put({ ...task, ...pause });
        }
        return draft.isChanged;
      });
    },
  };
}

function overlapOf(
  { id, projectPath }: ScheduledTask,
  active: readonly ScheduledRun[],
): ScheduledRunSkipReason | undefined {
  if (active.some(({ taskId }) => taskId === id)) return "schedule-overlap";
  const isThere = (run: ScheduledRun) =>
    run.projectPath !== null && isSameProject(run.projectPath, projectPath);
  return active.some(isThere) ? "project-overlap" : undefined;
}

/** Fills in missing times: a run that is over has an end, and one that has begun has a beginning. */
function withTimes(run: ScheduledRun, now: number): ScheduledRun {
  if (!isActiveScheduledRun(run)) return { ...run, finishedAt: run.finishedAt ?? now };
  const startedAt = run.status === "claimed" ? run.startedAt : (run.startedAt ?? now);
  return { ...run, startedAt, finishedAt: null };
}
