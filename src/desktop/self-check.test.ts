/*
 * Runs the self-check against a temporary store and compares the collected console lines and the
 * exit code. Both streams go into one list, so the order of output and errors can be checked as
 * well.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Bridge } from "../host/bridge/bridge.ts";
import { temporaryStore } from "../host/files/temporary-folder.fixture.ts";
import { selfCheck } from "./self-check.ts";

let folder: string;
const said: string[] = [];
/**
 * Joins the arguments as the console would, with an error reduced to its name and message.
 */
const keep = (...words: unknown[]) => void said.push(words.join(" "));

beforeEach(() => {
  folder = temporaryStore();
  // Points to a program that doesn't exist, so the browser line is the same on every machine.
  vi.stubEnv("VORQ_BROWSER_BIN", join(folder, "none"));
  vi.spyOn(console, "log").mockImplementation(keep);
  vi.spyOn(console, "error").mockImplementation(keep);
  said.length = 0;
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  // Left at 1, it would make the test run itself end as failed.
  process.exitCode = undefined;
});

test("the host answers without a window", async () => {
  await selfCheck();
  expect(said).toEqual([
    "[self-check] browser: unavailable",
    expect.stringContaining('[self-check] settings/get: {"settings":{'),
    expect.stringContaining('[self-check] sessions/list: {"sessions":[]'),
    "[self-check] ok",
  ]);
  expect(process.exitCode).toBeUndefined();
});

test("a request that fails ends it at once, and the program with a failure", async () => {
  const handle = vi.spyOn(Bridge.prototype, "handle").mockRejectedValue(new Error("no settings"));
  await selfCheck();
  // The first of two requests fails, and the second is not made.
  expect(handle).toHaveBeenCalledTimes(1);
  expect(said.slice(1)).toEqual(["[self-check] failed: Error: no settings"]);
  expect(process.exitCode).toBe(1);
});

test.each(["settings.json", "sessions.json"])("%s that can't be read is no success", async (name) => {
  writeFileSync(join(folder, name), "{ broken");
  await selfCheck();
  expect(said.slice(1)).toEqual([expect.stringContaining(name)]);
  expect(process.exitCode).toBe(1);
});
