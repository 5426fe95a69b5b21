/*
 * Pins down which schedules are refused and why, how the next times are found, and what happens to
 * them when clocks change. Each search gets a fixed starting instant, so the results do not hang
 * on the clock of the machine, though they do need its time zone data.
 */
import { expect, test } from "vitest";
import { setLanguage } from "../../../shared/language/ui-language.ts";
import { nextRunAt, previewRuns, validateSchedule, validateTimezone } from "./task-schedule.ts";

// The expected reasons below are parts of the English messages.
setLanguage("en");
const MINUTE_MS = 60_000;
const at = (text: string) => Date.parse(text);
const iso = (instants: readonly number[]) => instants.map((instant) => new Date(instant).toISOString());

test("what is no schedule is refused with the reason", () => {
  // The last name has 101 characters, one more than allowed. "Mars/Olympus" below passes these
  // first checks and fails only when a format is made for it.
  const zones = {
    "+03:00": "valid timezone",
    " ": "valid timezone",
    [`A${"a".repeat(100)}`]: "valid timezone",
  };
  for (const [zone, reason] of Object.entries({ ...zones, "Mars/Olympus": "valid IANA timezone" })) {
    expect(() => validateTimezone(zone), zone).toThrow(reason);
  }
  expect(validateTimezone(" UTC ")).toBe("UTC");
  // The order of the checks shows here: "monthly" without a minute fails on the minute, and with
  // one it fails on the frequency.
  const refused: [unknown, string][] = [
    [null, "valid schedule"],
    [{ frequency: "once", runAt: 1.5 }, "Invalid run time"],
    [{ frequency: "interval", minutes: 0, anchorAt: 0 }, "Invalid run interval"],
    [{ frequency: "monthly" }, "Minute must be"],
    [{ frequency: "hourly", minute: "5" }, "Minute must be"],
    [{ frequency: "monthly", minute: 0, hour: 9 }, "valid frequency and hour"],
    [{ frequency: "daily", minute: 0, hour: 24 }, "valid frequency and hour"],
    [{ frequency: "weekly", minute: 0, hour: 9, weekday: 7 }, "valid weekday"],
  ];
  for (const [schedule, reason] of refused) {
    expect(() => validateSchedule(schedule, "UTC"), JSON.stringify(schedule)).toThrow(reason);
  }
  // `runAt` does not belong to a weekly schedule and is dropped.
  expect(validateSchedule({ frequency: "weekly", minute: 5, hour: 9, weekday: 1, runAt: 7 }, "UTC")).toEqual({
    schedule: { frequency: "weekly", minute: 5, hour: 9, weekday: 1 },
    cron: "5 9 * * 1",
    timezone: "UTC",
  });
});

test("an interval keeps to its grid, and one time comes once", () => {
  const interval = { frequency: "interval", minutes: 10, anchorAt: 1000 * MINUTE_MS };
  const next = (minutes: number) => (nextRunAt(interval, "UTC", minutes * MINUTE_MS) ?? 0) / MINUTE_MS;
  // The grid starts at minute 1000. From 1000 itself the next is 1010, as a result must be later
  // than the start; from 1025 it is 1000 + (2 + 1) * 10 = 1030.
  expect([990, 1000, 1025].map(next)).toEqual([1000, 1010, 1030]);
  // Ten minutes after the last instant that a date can hold, there is nothing left to return.
  expect(nextRunAt({ ...interval, anchorAt: 8.64e15 }, "UTC", 8.64e15)).toBeNull();
  expect(nextRunAt({ frequency: "once", runAt: 5 }, "UTC", 5)).toBeNull();
  // Three previews are asked for, but a single time gives one.
  expect(previewRuns({ frequency: "once", runAt: 5 }, "UTC", 4)).toEqual([5]);
});

test("times of day are those of the zone, and go forward when its clocks change", () => {
  const daily = (hour: number, minute = 0) => ({ frequency: "daily", hour, minute });
  const from = (schedule: object, zone: string, start: string) =>
    iso(previewRuns(schedule, zone, at(start), 3));
  // 09:00 in São Paulo is 12:00 UTC, which is the starting instant itself, so the list begins a
  // day later.
  expect(from(daily(9), "America/Sao_Paulo", "2026-03-01T12:00:00Z")).toEqual([
    "2026-03-02T12:00:00.000Z",
    "2026-03-03T12:00:00.000Z",
    "2026-03-04T12:00:00.000Z",
  ]);
  // Half past two is leapt over on 8 March, and comes twice on 1 November.
  expect(from(daily(2, 30), "America/New_York", "2026-03-07T08:00:00Z")).toEqual([
    "2026-03-08T07:30:00.000Z",
    "2026-03-09T06:30:00.000Z",
    "2026-03-10T06:30:00.000Z",
  ]);
  // The first 01:30 on 1 November is still in summer time, four hours behind UTC. The second, at
  // 06:30 UTC, is left out, so the day gets one run.
  expect(from(daily(1, 30), "America/New_York", "2026-10-31T12:00:00Z")).toEqual([
    "2026-11-01T05:30:00.000Z",
    "2026-11-02T06:30:00.000Z",
    "2026-11-03T06:30:00.000Z",
  ]);
  // Sunday evening in London is Monday morning in Auckland.
  const monday = { frequency: "weekly", hour: 7, minute: 5, weekday: 1 };
  // The start is 06:00 on Monday in Auckland, 12 hours ahead, so 07:05 is 65 minutes away.
  expect(from(monday, "Pacific/Auckland", "2026-06-07T18:00:00Z")[0]).toBe("2026-06-07T19:05:00.000Z");
  // Clocks that change by half an hour only.
  expect(from({ frequency: "hourly", minute: 15 }, "Australia/Lord_Howe", "2026-04-04T13:50:00Z")).toEqual([
    "2026-04-04T14:15:00.000Z",
    "2026-04-04T15:45:00.000Z",
    "2026-04-04T16:45:00.000Z",
  ]);
});
