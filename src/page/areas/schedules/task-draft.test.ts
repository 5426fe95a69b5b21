/*
 * Pins down the conversions between a scheduled task, the texts in its form, and the input that is
 * sent to save it. A helper builds saved tasks, which are opened as drafts, changed as a person
 * would, and converted back. The current time is passed in where a result would otherwise depend
 * on the clock.
 */
import { expect, test } from "vitest";
import type { ScheduledTask, TaskSchedule } from "../../../shared/schedules/scheduled-tasks.ts";
import { draftOf, inputOf, newDraft, runsLeft, scheduleOf, withFrequency } from "./task-draft.ts";

/**
 * Built from local parts, because the day field of a draft is also written and read in this
 * computer's time.
 */
const NOON = new Date(2026, 2, 2, 12).getTime();

/**
 * Without a limit, both run counts are left out. With one, no run has been used yet.
 */
const task = (schedule: TaskSchedule, maxRuns?: number): ScheduledTask => ({
  ...{
    id: "t",
    revision: 3,
    name: "Errors",
    prompt: "look",
    projectPath: "/shop",
    model: "",
    timezone: "UTC",
  },
  ...{ permissionMode: "auto", schedule, cron: "", enabled: true, nextRunAt: 1, createdAt: 1, updatedAt: 1 },
  ...(maxRuns !== undefined && { maxRuns, remainingRuns: maxRuns }),
  ...{ targetSessionId: "s", ownerSessionId: "s" },
});

test("what is opened and saved again stays as it was", () => {
  // The 37 seconds do not fit into the day field, so they survive only through the known task. 90
  // minutes opens as 90 single minutes, 2880 as 2 days.
  const schedules: [TaskSchedule, number?][] = [
    [{ frequency: "once", runAt: NOON + 37_000 }, 1],
    [{ frequency: "interval", minutes: 90, anchorAt: 7 }, 10],
    [{ frequency: "interval", minutes: 2880, anchorAt: 7 }, 10],
    [{ frequency: "hourly", minute: 5 }],
    [{ frequency: "daily", hour: 0, minute: 0 }],
    [{ frequency: "weekly", hour: 7, minute: 30, weekday: 0 }, 4],
  ];
  for (const [schedule, maxRuns] of schedules) {
    const known = task(schedule, maxRuns);
    const { id, revision, name, prompt, projectPath, model, timezone, permissionMode, enabled } = known;
    expect(inputOf(draftOf(known, NOON), known)).toEqual({
      ...{ id, revision, name, prompt, projectPath, model, timezone, permissionMode, enabled, schedule },
      ...{ targetSessionId: "s", ownerSessionId: "s" },
      ...(maxRuns !== undefined && schedule.frequency !== "once" && { maxRuns }),
    });
  }
});

test("a limited task announces only the runs that are left", () => {
  const known = { ...task({ frequency: "daily", hour: 9, minute: 0 }, 5), remainingRuns: 2 };
  const draft = draftOf(known, NOON);
  // Three of five runs are done. Limits of 5, 4 and 2 therefore leave 2, 1 and 0, never a negative
  // number.
  const changes = [{}, { maxRuns: "4" }, { maxRuns: "2" }, { maxRuns: "" }, { frequency: "once" }] as const;
  const left = changes.map((change) => runsLeft({ ...draft, ...change }, known));
  expect(left).toEqual([2, 1, 0, undefined, undefined]);
  expect(runsLeft({ ...draft, maxRuns: "1" })).toBe(1);
});

test("a new interval counts from now and has an end; a task without a name is called by what it does", () => {
  const draft = newDraft({ projectPath: null, permissionMode: "auto", prompt: "\nLook\nand mend" }, NOON);
  const repeated = withFrequency(draft, "interval");
  expect(scheduleOf(repeated, { frequency: "interval", minutes: 5, anchorAt: 1 }, NOON)).toEqual({
    ...{ frequency: "interval", minutes: 60, anchorAt: NOON },
  });
  expect(inputOf(repeated)).toMatchObject({ name: "Look", maxRuns: 10 });
  const unnamed = { ...task({ frequency: "hourly", minute: 5 }), name: "look" };
  // The saved name equals the prompt's first line, so the draft holds an empty name and follows
  // the new prompt.
  expect(inputOf({ ...draftOf(unnamed), prompt: "Mend" }, unnamed).name).toBe("Mend");
  expect(scheduleOf({ ...repeated, every: "" })).toMatchObject({ minutes: Number.NaN });
  // With the arrow keys, the person passes the interval on the way.
  expect(withFrequency(repeated, "daily")).toEqual(draft);
  // A limit other than the proposed 10 counts as the person's own and stays.
  expect(withFrequency({ ...repeated, maxRuns: "4" }, "daily").maxRuns).toBe("4");
});
