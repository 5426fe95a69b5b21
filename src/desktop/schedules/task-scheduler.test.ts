/*
 * Exercises `TaskScheduler` with a real task store, real folder ownership and a fake runner, and
 * checks `ownerPlace` and `acquireOwnership` directly in the last test. Scheduler, store and tests
 * share the one variable `now`, so time moves only when a test changes it. A test usually saves
 * tasks, calls `reschedule` so that the scheduler arms its timer, then lets minutes pass and
 * compares the recorded starts. Two schedulers begun in one test work on the same store and
 * compete for the same folder.
 */
import { rmSync, symlinkSync } from "node:fs";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "../../host/files/temporary-folder.fixture.ts";
import { setLanguage } from "../../shared/language/ui-language.ts";
import type {
  ScheduledRun,
  ScheduledTask,
  ScheduledTaskInput,
} from "../../shared/schedules/scheduled-tasks.ts";
import { acquireOwnership, ownerPlace } from "./owner-lock.ts";
import { type SchedulerOptions, TaskScheduler } from "./task-scheduler.ts";
import { createScheduledTaskStore, type ScheduledTaskStore } from "./tasks/task-store.ts";

const MINUTE = 60_000;
const START = Date.parse("2026-03-02T12:00:00Z");

let root: string;
let store: ScheduledTaskStore;
let now: number;
// The language is fixed because the tests match English error messages. A new folder for each test
// keeps stored tasks and ownership apart.
beforeEach(() => {
  setLanguage("en");
  root = temporaryFolder();
  now = START;
  store = createScheduledTaskStore({ root: () => root, now: () => now });
});

/** A scheduler whose clock and timer the test moves. */
async function begin(more: Partial<SchedulerOptions> = {}) {
  // One slot is enough: the scheduler disarms its timer before arming the next, and it waits to
  // retry ownership only while it has no lock and so arms nothing else.
  let timer: { at: number; run: () => void } | undefined;
  const started: string[] = [];
  const runner = {
    startRun: vi.fn(async ({ name }: ScheduledTask, { id }: ScheduledRun) => {
      // Records the name and the minutes since `START`, so "errors 110" means a start 110 minutes
      // in.
      started.push(`${name} ${(now - START) / MINUTE}`);
      // The run stays active until `end` or a cancellation, so a later due time of the same task
      // would overlap with it.
      store.updateRun(id, { status: "running" });
    }),
    cancelRun: vi.fn(async (id: string) => void store.updateRun(id, { status: "cancelled" })),
    cancelSession: vi.fn(async () => false),
    idle: async () => {},
  };
  const told = { changed: vi.fn(), failed: vi.fn() };
  const scheduler = new TaskScheduler({
    ...{ runner, store, now: () => now, ...told },
    after(ms, run) {
      timer = { at: now + ms, run };
      return () => {
        timer = undefined;
      };
    },
    // Zero waiting time makes a second scheduler be refused at once instead of waiting for the
    // first.
    acquire: (folder) => acquireOwnership(folder, 0),
    ...more,
  });
  onTestFinished(() => scheduler.dispose());
  await scheduler.start();
  /** Lets minutes pass and waits for everything that happens in them. */
  const pass = async (minutes: number) => {
    const until = now + minutes * MINUTE;
    while (timer && timer.at <= until) {
      const { at, run } = timer;
      // Cleared before the call, because `run` usually arms the next timer, which clearing
      // afterwards would lose.
      timer = undefined;
      // A test may have moved `now` past the timer already; the clock must not go back to the
      // planned time.
      now = Math.max(now, at);
      run();
      // A retry for ownership replaces the promise that `start` answers, so this waits for the new
      // attempt; `idle` then waits for the launches.
      await scheduler.start();
      await scheduler.idle();
    }
    now = until;
  };
  return { scheduler, runner, started, ...told, pass, isArmed: () => timer !== undefined };
}

/**
 * Due times count from `START`, not from the moment of saving: with 10 minutes, a task saved at
 * minute 100 is next due at 110.
 */
const save = (name: string, minutes: number, more: Partial<ScheduledTaskInput> = {}) =>
  store.saveTask({
    ...{ name, prompt: "look", projectPath: null, model: "", permissionMode: "auto", timezone: "UTC" },
    ...{ enabled: true, schedule: { frequency: "interval", minutes, anchorAt: START }, maxRuns: 9, ...more },
  });
const end = () => {
  for (const { id } of store.listRuns()) store.updateRun(id, { status: "succeeded" });
};

test("what is due runs once at its time, and without anything planned nobody looks at the clock", async () => {
  const { scheduler, started, pass, isArmed, changed } = await begin();
  expect([isArmed(), scheduler.shouldKeepAlive()]).toEqual([false, false]);
  await pass(100);
  const task = save("errors", 10);
  await scheduler.reschedule();
  expect(scheduler.shouldKeepAlive()).toBe(true);
  changed.mockClear();
  await pass(9);
  // The clock is looked at every 30 seconds here, but a look that finds nothing due must not
  // report a change.
  expect([started, changed.mock.calls]).toEqual([[], []]);
  await pass(1);
  // Without this the run of minute 110 would still be active at 120, and the second start would be
  // missing.
  end();
  await pass(10);
  expect(started).toEqual(["errors 110", "errors 120"]);
  store.setTaskEnabled(task.id, false, 1);
  end();
  await scheduler.reschedule();
  expect([isArmed(), scheduler.shouldKeepAlive()]).toEqual([false, false]);
});

test("what passes while the machine sleeps or its clock jumps is not made up for", async () => {
  const { scheduler, started, pass } = await begin();
  save("errors", 10);
  const left = () => store.listTasks()[0]?.remainingRuns;
  await scheduler.reschedule();
  scheduler.suspend();
  await pass(35);
  // Without `skipMissed` the scheduler stays suspended, so at minute 36 nothing has started or
  // been used up.
  await scheduler.reschedule();
  await pass(1);
  expect([started, left()]).toEqual([[], 9]);
  await scheduler.reschedule({ skipMissed: true });
  // Waking at minute 36 uses up the times 10, 20 and 30, which takes the remaining runs from 9 to
  // 6.
  expect([started, left()]).toEqual([[], 6]);
  // A sleep of the machine that no event announced.
  now += 12 * MINUTE;
  scheduler.tick();
  // The clock jumped from minute 36 to 48, a gap of over a minute, so the time at 40 is used up
  // without a run.
  expect([started, left()]).toEqual([[], 5]);
  // Back to minute 18. The times up to 40 are already spent, so nothing starts by minute 49 and
  // the next start is at 50.
  now -= 30 * MINUTE;
  scheduler.tick();
  await pass(31);
  expect(started).toEqual([]);
  await pass(4);
  expect(started).toEqual(["errors 50"]);
});

test("two tasks that are due at once don't work in one folder", async () => {
  const { scheduler, started, pass } = await begin();
  save("first", 10, { projectPath: root });
  save("second", 10, { projectPath: root });
  await scheduler.reschedule();
  await pass(10);
  expect(started).toEqual(["first 10"]);
  // Both tasks are claimed before either starts, so the second finds the folder taken. The later
  // claim is listed first.
  expect(store.listRuns().map(({ status }) => status)).toEqual(["skipped", "running"]);
});

test("only one application runs the schedules; when it ends, another one that is open does", async () => {
  save("errors", 10);
  const first = await begin();
  const second = await begin();
  const [task] = store.listTasks();
  await expect(second.scheduler.runNow(task?.id ?? "")).rejects.toThrow("Another application already owns");
  await expect(second.scheduler.cancelRun("r")).rejects.toThrow("Scheduling is not ready");
  // Suspending stops only the timer for due tasks; the retry for ownership goes on. Its repeated
  // refusals are reported once.
  second.scheduler.suspend();
  await second.pass(1);
  await second.scheduler.reschedule({ skipMissed: true });
  expect(second.failed).toHaveBeenCalledOnce();
  await expect(first.scheduler.runNow(task?.id ?? "", 7)).rejects.toThrow("The scheduled task changed");
  const run = await first.scheduler.runNow(task?.id ?? "", 1);
  expect(await first.scheduler.runNow(task?.id ?? "")).toMatchObject({ skipReason: "schedule-overlap" });
  await first.scheduler.dispose();
  expect(first.runner.cancelRun.mock.calls).toEqual([[run.id]]);
  await expect(first.scheduler.runNow(task?.id ?? "")).rejects.toThrow("Scheduling has stopped");

  now += 24 * MINUTE;
  second.changed.mockClear();
  await second.pass(1);
  expect(second.scheduler.error).toBeUndefined();
  expect(second.changed).toHaveBeenCalled();
  // The takeover happens at minute 25 and uses up the times 10 and 20, so 9 becomes 7; the manual
  // run did not count.
  expect(store.listTasks()[0]?.remainingRuns).toBe(7);
  end();
  await second.pass(4);
  expect(second.started).toEqual(["errors 30"]);
});

test("what an application left running when it was killed is over at the next start", async () => {
  const { id, revision } = save("errors", 10);
  // Claiming in the store without a scheduler leaves an active run that no process follows, as a
  // killed application would.
  store.claimRun({ taskId: id, revision, scheduledAt: now, manual: true });
  await begin();
  expect(store.listRuns()[0]?.status).toBe("interrupted");
});

test("after a failure nothing is started, but what runs can be stopped", async () => {
  const { scheduler, started, pass, failed, changed } = await begin();
  const task = save("errors", 10);
  const run = await scheduler.runNow(task.id);
  changed.mockClear();
  scheduler.fail("disk full");
  expect([failed.mock.calls, changed.mock.calls.length]).toEqual([[[new Error("disk full")]], 1]);
  await scheduler.reschedule();
  await pass(30);
  expect(started.length).toBe(1);
  await expect(scheduler.runNow(task.id)).rejects.toThrow("disk full");
  // Cancelling needs only the lock, which a failure does not give up.
  await scheduler.cancelRun(run.id);
  expect(store.listRuns()[0]?.status).toBe("cancelled");
});

test("a folder has one owner, by whatever name it is called, and one that just ends is waited for", async () => {
  const link = `${root}-link`;
  symlinkSync(root, link);
  onTestFinished(() => rmSync(link));
  // The platform is passed in, so the rules for all three are checked on whichever system runs the
  // test.
  for (const platform of ["linux", "win32", "darwin"]) {
    expect(ownerPlace(link, platform)).toEqual(ownerPlace(root, platform));
  }
  const release = await acquireOwnership(root);
  await expect(acquireOwnership(link, 0)).rejects.toThrow("Another application already owns");
  // Without the zero this call waits, and it gets the folder once `release` has run.
  const next = acquireOwnership(link);
  await release();
  await (await next)();
});
