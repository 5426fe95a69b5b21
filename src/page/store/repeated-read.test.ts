import { expect, test } from "vitest";
import { repeatedRead } from "./repeated-read.ts";

test("a call during a read waits for a single further one, and for no more than that", async () => {
  const ends: (() => void)[] = [];
  const read = repeatedRead(() => new Promise<void>((end) => ends.push(end)));
  const first = read();
  const during = [read(), read()];
  expect(ends).toHaveLength(1);
  ends[0]?.();
  await first;
  await expect.poll(() => ends.length).toBe(2);
  void read();
  ends[1]?.();
  await Promise.all(during);
  await expect.poll(() => ends.length).toBe(3);
});
