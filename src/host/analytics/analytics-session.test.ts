/*
 * Checks the layout of the time-based id, the stored installation id and the limits of a sitting,
 * using fixed times and a temporary folder.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../files/temporary-folder.fixture.ts";
import { AnalyticsSession, analyticsInstallationId, analyticsUuidV7 } from "./analytics-session.ts";

test("an id carries its time", () => {
  // With all random bits set, only the fixed ones stand out: the version digit 7, and b where the
  // variant turns f into binary 1011.
  expect(analyticsUuidV7(0x0123_4567_89ab, new Uint8Array(16).fill(0xff))).toBe(
    "01234567-89ab-7fff-bfff-ffffffffffff",
  );
});

test("an installation keeps its id, and a foreign file keeps its text", () => {
  const folder = temporaryFolder();
  const file = join(folder, "analytics.json");
  const id = analyticsInstallationId(file);
  expect(analyticsInstallationId(file)).toBe(id);
  expect(JSON.parse(readFileSync(file, "utf8"))).toEqual({ installationId: id });

  // Neither text holds a usable id, so each call makes a new one and leaves the file as it is.
  for (const foreign of ['{"installationId":"mine"}', "{ broken"]) {
    writeFileSync(file, foreign);
    expect(analyticsInstallationId(file)).not.toBe(analyticsInstallationId(file));
    expect(readFileSync(file, "utf8")).toBe(foreign);
  }
});

test("a sitting ends after half an hour of rest, after a day, and when the clock goes back", () => {
  const minute = 60_000;
  const session = new AnalyticsSession();
  let now = 1e12;
  let id = session.current(now);
  const isNewAfter = (minutes: number) => {
    now += minutes * minute;
    const before = id;
    id = session.current(now);
    return id !== before;
  };
  expect([isNewAfter(29), isNewAfter(30), isNewAfter(-1)]).toEqual([false, true, true]);
  // Steps of 20 minutes stay below the idle limit, and 72 of them make 1440 minutes, so only the
  // last reaches a full day.
  const ofOneDay = Array.from({ length: 72 }, () => isNewAfter(20));
  expect(ofOneDay.indexOf(true)).toBe(71);
});
