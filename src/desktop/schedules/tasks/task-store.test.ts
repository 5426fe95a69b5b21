/*
 * Runs the task store against a real file in a temporary folder, with a clock that stands still at
 * START. Tasks are saved, claimed, paused and edited through the store's own methods, and several
 * tests overwrite the file directly to bring about damage or a full history. A task object held by
 * a test is a snapshot: its revision and next time go stale as the store moves on, and many cases
 * depend on exactly that. Times are given as minutes after START.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { temporaryFolder } from "../../../host/files/temporary-folder.fixture.ts";
import { setLanguage } from "../../../shared/language/ui-language.ts";
import type {
  ScheduledRun,
  ScheduledTask,
  ScheduledTaskInput,
} from "../../../shared/schedules/scheduled-tasks.ts";
import { createScheduledTaskStore, type ScheduledTaskStore } from "./task-store.ts";

const MINUTE = 60_000;
/**
 * Noon exactly, so an hourly task at minute 0 made now is next due at 13:00, which is at(60): the
 * present instant doesn't count as a future one.
 */
const START = Date.parse("2026-03-02T12:00:00Z");
const at = (minutes: number) => START + minutes * MINUTE;

let root: string;
let store: ScheduledTaskStore;
// The messages are compared in English, and a new folder means that no test sees another's tasks.
beforeEach(() => {
  setLanguage("en");
  root = temporaryFolder();
  store = createScheduledTaskStore({ root: () => root, now: () => START });
});

/**
 * The spaces around the name are there to be trimmed. Whatever a test passes in `more` comes last
 * and so wins.
 */
const wanted = (more: Partial<ScheduledTaskInput> = {}): ScheduledTaskInput => ({
  ...{ name: " Errors ", prompt: "look at the new errors", projectPath: null, model: "" },
  ...{ permissionMode: "auto", timezone: "UTC", enabled: true },
  schedule: { frequency: "hourly", minute: 0 },
  ...more,
});
/**
 * Anchored at START, every(10, 5) falls due at at(10), at(20) and so on, for five times.
 */
const every = (minutes: number, maxRuns: number) =>
  ({ schedule: { frequency: "interval", minutes, anchorAt: START }, maxRuns }) as const;
/**
 * Sends the revision of the snapshot passed in, so an edit is refused if the task has been changed
 * since that snapshot was taken.
 */
const edited = ({ id, revision }: ScheduledTask, more: Partial<ScheduledTaskInput>) =>
  wanted({ id, revision, ...more });
/**
 * Claims the time that the snapshot holds, not the one now in the file. Without `now`, the claim
 * comes at the very moment the time is due.
 */
const claim = ({ id, revision, nextRunAt }: ScheduledTask, now = nextRunAt ?? 0) =>
  store.claimRun({ taskId: id, revision, scheduledAt: nextRunAt ?? 0 }, now);
/**
 * Reads the task anew, deleted ones included.
 */
const current = ({ id }: ScheduledTask) =>
  store.listTasks(true).find((task) => task.id === id) as ScheduledTask;

test("a task is made, changed by who has seen it last, paused and deleted", () => {
  expect(store.listTasks()).toEqual([]);
  const task = store.saveTask(wanted());
  expect(task).toMatchObject({ name: "Errors", cron: "0 * * * *", revision: 1, nextRunAt: at(60) });
  // Each entry spoils one thing in an otherwise valid input. Matching the message proves that the
  // intended check refused it and not another one.
  const refused: [Partial<ScheduledTaskInput>, string][] = [
    [{ prompt: " " }, "Invalid schedule fields"],
    [{ projectPath: "shop" }, "Invalid schedule fields"],
    [{ schedule: { frequency: "hourly", minute: 60 } }, "Invalid schedule fields"],
    [{ id: task.id }, "Invalid schedule revision"],
    [{ id: "other", revision: 1 }, "Schedule not found"],
    [{ id: task.id, revision: 2 }, "The schedule changed"],
    [{ id: task.id, revision: 1, ownerSessionId: "s" }, "owner cannot be changed"],
    [{ schedule: { frequency: "interval", minutes: 5, anchorAt: 0 } }, "valid run count"],
    [{ schedule: { frequency: "once", runAt: START } }, "future run time"],
  ];
  for (const [change, reason] of refused) {
    expect(() => store.saveTask(wanted(change)), reason).toThrow(reason);
  }
  // Revision 1 is still accepted here, so none of the refused saves has touched the task.
  const paused = store.setTaskEnabled(task.id, false, 1);
  expect(paused).toMatchObject({ revision: 2, nextRunAt: null });
  // Resumed at 14:30, the task is next due at 15:00: the hours that passed during the pause are
  // not made up for.
  expect(store.setTaskEnabled(task.id, true, 2, at(150)).nextRunAt).toBe(at(180));
  store.deleteTask(task.id, 3);
  // A deleted task stays in the file, hidden from the normal list and with its prompt emptied.
  expect([store.listTasks(), current(task).prompt]).toEqual([[], ""]);
});

test("a conversation that a task continues stays its own, also under another id", () => {
  const task = store.saveTask(wanted({ targetSessionId: "s", projectPath: root }));
  for (const change of [{ targetSessionId: "other" }, { targetSessionId: "s", projectPath: null }]) {
    expect(() => store.saveTask(edited(task, { projectPath: root, ...change }))).toThrow("cannot be changed");
  }
  // The move counts as a change and raises the revision from 1 to 2, so edits based on the older
  // snapshot no longer fit.
  store.moveSession("s", "after");
  expect(current(task)).toMatchObject({ targetSessionId: "after", revision: 2 });
});

test("each time is used once, whether it ran, was skipped or passed unseen", () => {
  const task = store.saveTask(wanted({ ...every(10, 5), projectPath: root }));
  const other = store.saveTask(wanted({ ...every(10, 5), projectPath: root }));
  // One minute too early: nothing is claimed and the time stays free for the next call.
  expect(claim(task, at(9))).toBeUndefined();
  const run = claim(task);
  expect(run).toMatchObject({ status: "claimed", scheduledAt: at(10), sessionId: null });
  // The snapshot still names at(10), but the first claim has moved the task on to at(20), so the
  // same time can't be had twice.
  expect(claim(task)).toBeUndefined();
  // The other task shares the folder with a run that is still open. Its time is used up all the
  // same, and the skip is noted as a run that is already over.
  expect(claim(other)).toMatchObject({ status: "skipped", skipReason: "project-overlap" });
  // Due at at(20) while its own run is open. That is checked before the folder, hence the
  // different reason.
  expect(claim(current(task))).toMatchObject({ status: "skipped", skipReason: "schedule-overlap" });
  // One claimed and one skipped time leave 3 of 5 runs.
  expect(current(task)).toMatchObject({ remainingRuns: 3, nextRunAt: at(30) });
  // The clock is set back, but used times stay used.
  const again = store.setTaskEnabled(task.id, false, 1, at(12));
  expect(store.setTaskEnabled(task.id, true, again.revision, at(12)).nextRunAt).toBe(at(30));
  // The application was closed in the meantime.
  expect(store.advanceTasks(at(300))).toBe(true);
  // The three runs left would have been at at(30), at(40) and at(50). All have passed, so the task
  // completes at the time of the call.
  expect(current(task)).toMatchObject({ enabled: false, remainingRuns: 0, completedAt: at(300) });
  // Claims and passed times don't raise the revision: pausing made it 2, resuming 3, and that
  // still fits.
  expect(() => store.setTaskEnabled(task.id, true, 3)).toThrow("This schedule is complete");
  // A manual claim needs no due time, so even a completed task can be run by hand. It is still
  // subject to the overlap check, and the first run has never been ended.
  const manual = store.claimRun(
    { taskId: other.id, revision: 1, scheduledAt: at(301), manual: true },
    at(301),
  );
  expect(manual).toMatchObject({ status: "skipped", skipReason: "project-overlap" });
  // One claimed run, two skipped ones and the manual one. Refused claims and times that passed
  // unseen leave no run behind.
  expect(store.listRuns().length).toBe(4);
});

test("a limit that is changed counts what has run", () => {
  const task = store.saveTask(wanted(every(10, 10)));
  // Uses up at(10) to at(40), which is four of the ten runs.
  store.advanceTasks(at(40));
  const longer = store.saveTask(edited(task, every(10, 12)), at(41));
  // 12 allowed less 4 used gives 8, not a fresh 12.
  expect(longer.remainingRuns).toBe(8);
  // A single time that is chosen instead has not run yet.
  const once = store.saveTask(edited(longer, { schedule: { frequency: "once", runAt: at(90) } }), at(41));
  expect(once).toMatchObject({ enabled: true, remainingRuns: 1, nextRunAt: at(90) });
  const shorter = store.saveTask(wanted(every(10, 10)));
  store.advanceTasks(at(40));
  // Four runs are used and three are allowed: the edit is accepted, but the task is over at once
  // and doesn't go below zero.
  expect(store.saveTask(edited(shorter, every(10, 3)), at(41))).toMatchObject({
    enabled: false,
    remainingRuns: 0,
  });
});

test("the outcome of a run never changes, and what was left running is over", () => {
  const task = store.saveTask(wanted());
  const run = claim(task) as ScheduledRun;
  // The patch names no start, so the time of the update is filled in.
  expect(store.updateRun(run.id, { status: "running" }, at(61))).toMatchObject({ startedAt: at(61) });
  // The cast gets an unknown status past the type checker, as a caller with unchecked data could.
  expect(() => store.updateRun(run.id, { status: "done" as "running" })).toThrow("Invalid run update");
  expect(store.recoverInterruptedRuns(at(62))).toBe(1);
  // The run ended at at(62), so the late status is dropped and the end stays. The session is still
  // taken over.
  expect(store.updateRun(run.id, { status: "failed", sessionId: "s" }, at(63))).toMatchObject({
    ...{ status: "interrupted", finishedAt: at(62), sessionId: "s" },
  });
  expect(store.updateRun("unknown", {})).toBeUndefined();
});

test("a file that somebody damaged is reported and left alone", () => {
  const task = store.saveTask(wanted());
  claim(task);
  const whole = JSON.parse(readFileSync(store.file, "utf8"));
  const [kept] = whole.tasks;
  // Valid JSON each time, but breaking one rule: an unknown version, a cron that disagrees with
  // its schedule, an enabled task without a next time, a doubled id, a run without its task, and
  // an open run that has an end.
  const damaged = [
    { ...whole, version: 2 },
    { ...whole, tasks: [{ ...kept, cron: "1 * * * *" }] },
    { ...whole, tasks: [{ ...kept, nextRunAt: null }] },
    { ...whole, tasks: [kept, kept] },
    { ...whole, tasks: [] },
    { ...whole, runs: [{ ...whole.runs[0], finishedAt: 5 }] },
  ];
  for (const content of damaged) {
    const text = JSON.stringify(content);
    writeFileSync(store.file, text);
    expect(() => store.listTasks(), text).toThrow("The scheduled tasks file is corrupt");
    expect(() => store.saveTask(wanted())).toThrow("It has not been changed");
    // Compares the exact text, since even a harmless rewrite would destroy what could still be
    // rescued by hand.
    expect(readFileSync(store.file, "utf8")).toBe(text);
  }
});

test("a long history makes room for what is planned", () => {
  // Ended runs whose times are small numbers, so `index` gives their age and any run claimed at
  // at(60) is newer. `filling` sets their size.
  const run = (task: ScheduledTask, index: number, filling = "") => ({
    ...{ id: `${task.id}-${index}`, taskId: task.id, revision: 1, projectPath: null, manual: true },
    ...{ scheduledAt: index, sessionId: null, status: "failed", createdAt: index, updatedAt: index },
    ...{ startedAt: index, finishedAt: index, error: filling },
  });
  const task = store.saveTask(wanted());
  const deleted = store.saveTask(wanted());
  store.deleteTask(deleted.id, 1);
  // Writes past the store, which would trim the history itself. Deleted tasks are kept because
  // runs refer to them.
  const fill = (runs: object[]) =>
    writeFileSync(store.file, JSON.stringify({ version: 1, tasks: store.listTasks(true), runs }));

  fill(Array.from({ length: 150 }, (_, index) => run(task, index)));
  claim(task);
  // A task keeps 100 runs: the new one and the 99 newest old ones, 149 down to 51.
  expect(store.listRuns(task.id).map(({ createdAt }) => createdAt)).toEqual([
    at(60),
    ...Array.from({ length: 99 }, (_, index) => 149 - index),
  ]);

  const filling = "x".repeat(20_300);
  // 200 runs of 20,300 characters are over 4 million, too many to save another long task beside
  // them.
  const both = [task, deleted].flatMap((one) => Array.from({ length: 100 }, (_, i) => run(one, i, filling)));
  fill(both);
  const long = { prompt: "p".repeat(100_000) };
  store.saveTask(wanted(long));
  // The deleted task has gone with its 100 runs, while the living task still has its whole
  // history.
  expect(store.listTasks(true).length).toBe(2);
  expect(store.listRuns().length).toBe(100);

  fill(Array.from({ length: 100 }, (_, index) => run(task, index, filling.repeat(2))));
  store.saveTask(wanted(long));
  // The same amount of text, now all from a living task. Listed from 99 downwards, place 49 holds
  // run 50, so at least the newest fifty survive.
  expect(store.listRuns().map(({ createdAt }) => createdAt)[49]).toBe(50);

  // 41 prompts of 100,000 characters and no history to give up: a plan is refused rather than
  // another one dropped.
  const tasks = Array.from({ length: 41 }, (_, index) => ({ ...task, ...long, id: `task-${index}` }));
  writeFileSync(store.file, JSON.stringify({ version: 1, tasks, runs: [] }));
  expect(() => store.saveTask(wanted(long))).toThrow("reached its size limit");
});

test("what agents plan leaves room for the person's tasks, and both for what will run", () => {
  const task = store.saveTask(wanted());
  const fill = (more: Partial<ScheduledTaskInput>) => {
    // Large prompts fill the file roughly and small ones close the gap, so little room is left
    // below the limit. The first refused save ends each round.
    for (const length of [100_000, 10_000]) {
      const save = () => store.saveTask(wanted({ ...more, prompt: "p".repeat(length) }));
      expect(() => Array.from({ length: 30 }, save)).toThrow("reached its size limit");
    }
  };
  fill({ ownerSessionId: "s", targetSessionId: "s" });
  // Agents have run into their lower limit, yet a person's long task still fits.
  store.saveTask(wanted({ prompt: "p".repeat(100_000) }));
  fill({});
  // Saving tasks stops short of the file's full size, and this claim lives on that reserve.
  expect(claim(task)?.status).toBe("claimed");
});

test("a folder is the same one by another name", () => {
  mkdirSync(join(root, "shop"));
  const task = store.saveTask(wanted({ projectPath: join(root, "shop"), targetSessionId: "s" }));
  const same = edited(task, { projectPath: join(root, "shop", "..", "shop"), targetSessionId: "s" });
  // With a conversation set, a different project would be refused, so reaching revision 2 means
  // that the folder was recognised.
  expect(store.saveTask(same).revision).toBe(2);
});
