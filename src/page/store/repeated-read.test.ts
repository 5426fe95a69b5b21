/*
 * Checks that reads neither overlap nor crowd out other work, by holding their promises open or by
 * moving a fake clock.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { readInIntervals, repeatedRead } from "./repeated-read.ts";

test("a call during a read waits for a single further one, and for no more than that", async () => {
  const ends: (() => void)[] = [];
  const read = repeatedRead(() => new Promise<void>((end) => ends.push(end)));
  const first = read();
  const during = [read(), read()];
  expect(ends).toHaveLength(1);
  ends[0]?.();
  await first;
  await expect.poll(() => ends.length).toBe(2);
  // The second read is already running, so this call needs a third.
  void read();
  ends[1]?.();
  await Promise.all(during);
  await expect.poll(() => ends.length).toBe(3);
});

test("reads that take long leave time for other work", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let reads = 0;
  const stop = readInIntervals(async () => {
    reads += 1;
    await new Promise((end) => setTimeout(end, reads === 1 ? 10 : 2000));
  }, 1000);
  await vi.advanceTimersByTimeAsync(2500);
  expect(reads).toBe(2);
  await vi.advanceTimersByTimeAsync(10_000);
  // The second read runs from 2000 to 4000 ms, then rests five times its 2000 ms, until 14000. The
  // clock stands at 12500 here and at 14500 below.
  expect(reads).toBe(2);
  await vi.advanceTimersByTimeAsync(2000);
  expect(reads).toBe(3);
  stop();
});
