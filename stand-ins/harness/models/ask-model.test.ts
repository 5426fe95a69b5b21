import { expect, test } from "vitest";
import { waitAfter } from "./ask-model.ts";
import { ModelFailure } from "./event-stream.ts";

test("a busy server that names a short wait is still waited for several minutes", () => {
  const busy = new ModelFailure("Too many requests", { after: 500 });
  const waits = Array.from({ length: 9 }, (_, attempt) => waitAfter(busy, attempt) ?? 0);
  expect(waits[0]).toBe(500);
  expect(waits.reduce((total, wait) => total + wait)).toBeGreaterThan(3 * 60_000);
  expect(waitAfter(busy, 9)).toBeUndefined();
});
