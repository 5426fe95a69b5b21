/*
 * Prepares made-up answers for the schedules page, so that it can be shown with many tasks, with
 * none, or with a scheduler error. The helpers session, task and run fill in ordinary values, and
 * the caller overrides what matters. list puts the data behind the request names that the page
 * uses and opens the schedules tab; its handlers for saving and switching change the data and then
 * tell of the change, which makes the page read again.
 */
import type { SessionMeta } from "../../../shared/protocol/agent-events.ts";
import type { ScheduledRun, ScheduledTask } from "../../../shared/schedules/scheduled-tasks.ts";
import { record, shellAfter } from "../../host/recording.ts";

const HOUR = 3_600_000;
/**
 * Read once, so that all times keep their distance from each other.
 */
const now = Date.now();

const session = (id: string, title: string, cwd: string): SessionMeta => ({
  ...{ id, title, cwd, status: "idle", createdAt: now - 9 * HOUR, updatedAt: now - 2 * HOUR },
});

/**
 * The spread of more comes last, so it wins over each default, the schedule included.
 */
const task = (id: string, name: string, more: Partial<ScheduledTask>): ScheduledTask => ({
  ...{ id, name, revision: 1, prompt: `${name}.`, projectPath: "/home/ana/bancada", model: "" },
  ...{ permissionMode: "auto", timezone: new Intl.DateTimeFormat().resolvedOptions().timeZone, cron: "" },
  ...{ enabled: true, nextRunAt: now + 20 * HOUR, createdAt: 1, updatedAt: 1 },
  schedule: { frequency: "daily", hour: 9, minute: 0 },
  ...more,
});

const run = (taskId: string, hoursAgo: number, more: Partial<ScheduledRun>): ScheduledRun => {
  // Start and end follow from this moment: run("a", 4, {}) starts four hours before now and ends
  // 128 seconds later. The id contains it too, so two runs of one task need different hours.
  const at = now - hoursAgo * HOUR;
  return {
    ...{ id: `${taskId}:${at}`, taskId, revision: 1, projectPath: null, manual: false, scheduledAt: at },
    ...{ sessionId: "resumo", status: "succeeded", createdAt: at, updatedAt: at, startedAt: at },
    ...{ finishedAt: at + 128_000, ...more },
  };
};

/**
 * Covers daily, weekly, interval and one-time schedules, with a paused task and an ended one. Only
 * "e" has completedAt, which puts it among the ended tasks; "c" is merely off and stays above.
 */
const tasks = [
  task("a", "Resumo das pull requests abertas", {}),
  task("b", "Procurar dependências vulneráveis", {
    schedule: { frequency: "weekly", weekday: 1, hour: 7, minute: 30 },
    nextRunAt: now + 5 * 24 * HOUR,
  }),
  task("c", "Limpar ramos já incorporados", { enabled: false, nextRunAt: null }),
  task("d", "Conferir a fila de entrega", {
    ...{ schedule: { frequency: "interval", minutes: 30, anchorAt: 1 }, maxRuns: 10, remainingRuns: 7 },
    ...{ targetSessionId: "fila", ownerSessionId: "fila", nextRunAt: now + HOUR / 5 },
  }),
  task("e", "Avisar da reunião", {
    ...{ schedule: { frequency: "once", runAt: 1 }, enabled: false, nextRunAt: null },
    ...{ maxRuns: 1, remainingRuns: 0, completedAt: 1 },
  }),
];

/**
 * Each task's own runs go from new to old. The unfinished run of "d" needs finishedAt null to
 * override the default end. The session "gone" is not in the answer to sessions/list, which shows
 * a run without a link.
 */
const runs = [
  run("d", 0, { status: "needs-attention", finishedAt: null, sessionId: "fila" }),
  run("e", 1, {}),
  run("a", 4, {}),
  run("a", 28, { status: "skipped", skipReason: "project-overlap", sessionId: null }),
  run("a", 52, { sessionId: "gone" }),
  run("b", 48, {
    ...{ status: "failed", sessionId: null },
    error: "A pasta do projeto agendado não existe ou não está acessível.",
  }),
];

const list = (shown: ScheduledTask[], schedulerError: string | null = null) =>
  record({
    answers: {
      "workspace/recents": { dirs: ["/home/ana/bancada", "/home/ana/loja-web"] },
      "app/git/worktrees": { worktrees: [] },
      "git/info": {},
      "sessions/list": {
        sessions: [
          session("resumo", "Resumo das pull requests abertas", "/home/ana/bancada"),
          session("fila", "Testes da fila de entrega", "/home/ana/loja-web"),
        ],
      },
      "app/schedules/list": { tasks: shown, runs, schedulerError },
      "app/schedules/preview": { runs: [20, 44, 68].map((hours) => now + hours * HOUR) },
      "app/schedules/save": ({ input }, { tell }) => {
        // Goes into the same array that app/schedules/list answers with, so the next read includes
        // the new task. The push has to come before tell.
        const saved = task("new", input.name, { prompt: input.prompt, schedule: input.schedule });
        shown.push(saved);
        tell({ kind: "schedules-changed" });
        return { task: saved };
      },
      "app/schedules/setEnabled": ({ id, enabled }, { tell }) => {
        // An id that isn't shown falls back to the spare task declared below, so the answer still
        // holds a task.
        const changed = shown.find((one) => one.id === id) ?? saved;
        changed.enabled = enabled;
        tell({ kind: "schedules-changed" });
        return { task: changed };
      },
    },
    later: [shellAfter(0, { kind: "intent", intent: { kind: "tab", tab: "schedules" } })],
  });
/**
 * Stands before the calls of list, so it is initialised before a handler can use it.
 */
const saved = task("none", "", {});

/** Tasks in every state. */
export const every = list(tasks);
/** No tasks yet. */
export const none = list([]);
/** Another window runs the schedules. */
export const elsewhere = list(
  tasks.slice(0, 2),
  "Outro aplicativo já controla os agendamentos deste armazenamento.",
);
