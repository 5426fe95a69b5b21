/*
 * Adds up what waitAfter returns for a hundred attempts in a row, with undefined counted as 0, to
 * check how long a busy server is borne with.
 */
import { expect, test } from "vitest";
import { waitAfter } from "./ask-model.ts";
import { ModelFailure } from "./event-stream.ts";

test("a server that is overloaded for a quarter of an hour doesn't end the work, also if it names a short wait", () => {
  const busy = new ModelFailure("Too many requests", { after: 500 });
  const waits = Array.from({ length: 100 }, (_, attempt) => waitAfter(busy, attempt) ?? 0);
  expect(waits[0]).toBe(500);
  // 0.5 + 2 + 4 + 8 + 15 + 30 + 19 × 60 s is 1199.5 s, almost twenty minutes.
  expect(waits.reduce((total, wait) => total + wait)).toBeGreaterThan(15 * 60_000);
  expect(waits.at(-1)).toBe(0);
});

test("a summary is given up, with the server's reason, before the host's patience with it ends", () => {
  const busy = new ModelFailure("Too many requests", {});
  const waits = Array.from({ length: 100 }, (_, attempt) => waitAfter(busy, attempt, false) ?? 0);
  // Nine pauses, the first raised to 1 s, make 240 s.
  expect(waits.reduce((total, wait) => total + wait)).toBeLessThan(5 * 60_000);
});
