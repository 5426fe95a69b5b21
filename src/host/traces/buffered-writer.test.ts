/*
 * Checks when the writer stores its entries, how it retries and what makes it give up, using a
 * storage in memory and a simulated clock. Tests set `seen.busy` to the number of refusals they
 * want and then advance the time.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { BufferedTraceWriter, type BufferedTraceWriterOptions } from "./buffered-writer.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function writer(more: Partial<BufferedTraceWriterOptions> = {}) {
  const stored: string[] = [];
  const seen = { busy: 0, drops: 0, errors: [] as unknown[] };
  const buffer = new BufferedTraceWriter({
    append: (text) => {
      // Counts down on every attempt, also on the one that succeeds, so a used-up counter ends
      // below zero.
      if (seen.busy-- > 0) return false;
      stored.push(text);
      return true;
    },
    maxEntries: 100,
    flushEntries: 3,
    flushAfterMs: 250,
    onDrop: () => seen.drops++,
    onError: (error) => seen.errors.push(error),
    ...more,
  });
  return { buffer, stored, seen };
}

test("entries go out in batches: when there are enough, or after a while", () => {
  const { buffer, stored } = writer();
  for (const entry of [1, 2, 3, 4]) buffer.write(entry);
  // The third entry fills a batch. The fourth starts the 250 ms timer, which the fifth does not
  // restart, so both go out 50 ms after the fifth.
  expect(stored).toEqual(["1\n2\n3\n"]);
  vi.advanceTimersByTime(200);
  buffer.write(5);
  vi.advanceTimersByTime(50);
  expect(stored).toEqual(["1\n2\n3\n", "4\n5\n"]);
});

test("a busy storage is asked again, 29 times without loss and not a 30th", () => {
  const { buffer, stored, seen } = writer();
  seen.busy = 29;
  for (const entry of [1, 2, 3, 4]) buffer.write(entry);
  buffer.flush();
  // Only the third entry caused an attempt: while a retry is scheduled, neither more entries nor
  // `flush` ask the storage again.
  expect(seen.busy).toBe(28);
  vi.advanceTimersByTime(29 * 250);
  expect(stored).toEqual(["1\n2\n3\n4\n"]);

  // The success above has reset the count, so it takes 30 new refusals to stop the writer.
  seen.busy = 30;
  buffer.write(5);
  vi.advanceTimersByTime(60 * 250);
  buffer.write(6);
  buffer.close();
  expect(stored).toHaveLength(1);
  expect(seen.errors).toEqual([new Error("Trace writer contention timeout")]);
});

test("closed while the storage is busy, it still stores what it has", () => {
  const { buffer, stored, seen } = writer();
  seen.busy = 1;
  buffer.write(1);
  vi.advanceTimersByTime(250);
  // The retry is still pending, so closing leaves the entry to the timer.
  buffer.close();
  buffer.write(2);
  vi.advanceTimersByTime(250);
  expect(stored).toEqual(["1\n"]);
});

test("limits drop single entries, a failure ends everything", () => {
  const { buffer, stored, seen } = writer({
    maxEntries: 3,
    maxEntryBytes: 6,
    maxPendingBytes: 8,
    flushEntries: 9,
  });
  const cycle: unknown[] = [];
  cycle.push(cycle);
  // With its quotes and line break "123" takes 6 bytes, "1234" 7, which is too many. The cycle and
  // `undefined` give no line and don't count as drops. "456" forces a flush because 6 + 6 exceeds
  // 8; 7 fits exactly, and 8 would be the fourth entry.
  for (const entry of ["123", "1234", cycle, undefined, "456", 7, 8]) buffer.write(entry);
  expect(seen.drops).toBe(2);
  buffer.close();
  expect(stored).toEqual(['"123"\n', '"456"\n7\n']);

  const broken = writer({
    append: () => {
      throw new Error("full");
    },
  });
  for (const entry of [1, 2, 3, 4]) broken.buffer.write(entry);
  expect(broken.seen.errors).toEqual([new Error("full")]);
});
