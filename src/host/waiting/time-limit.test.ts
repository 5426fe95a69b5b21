/*
 * Tests `timeLimit` through both ways of ending: its own time and a caller's signal.
 */
import { once } from "node:events";
import { setTimeout as sleep } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { expect, test } from "vitest";
import { timeLimit } from "./time-limit.ts";

test("a time limit holds after a garbage collection, also within another signal", async () => {
  setFlagsFromString("--expose-gc");
  // The flag is set after the start, so only a new context has the `gc` function.
  const collectGarbage = runInNewContext("gc") as () => void;
  const signal = AbortSignal.any([timeLimit(200, new AbortController().signal, undefined)]);
  const ended = once(signal, "abort");
  await sleep(20);
  collectGarbage();
  // Without the second promise, a lost time limit would leave the test hanging.
  await Promise.race([ended, sleep(2000)]);
  expect(signal.reason).toMatchObject({ name: "TimeoutError" });
});

test("another signal ends it at once", () => {
  const caller = new AbortController();
  const signal = timeLimit(10_000, caller.signal);
  caller.abort(new Error("enough"));
  expect(signal.reason).toEqual(new Error("enough"));
});
