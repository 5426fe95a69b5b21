/*
 * Checks that a timer still fires while a loop of blocking steps awaits `inTurns` before each one.
 */
import { expect, test } from "vitest";
import { inTurns } from "./in-turns.ts";

test("other work goes on beside a loop, however slow each file is", async () => {
  let others = 0;
  const other = setInterval(() => {
    others += 1;
  }, 1);
  const takeTurns = inTurns();
  for (let file = 0; file < 10; file += 1) {
    await takeTurns();
    // Blocks the thread for 10 ms, like a slow synchronous read.
    for (const end = performance.now() + 10; performance.now() < end; );
  }
  clearInterval(other);
  expect(others).toBeGreaterThan(2);
});
