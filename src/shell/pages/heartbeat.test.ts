/*
 * Runs `watchResponse` on fake timers against a session that never answers, so only the counting
 * of silent ticks is tested.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Session } from "../engine/connection.ts";
import { watchResponse } from "./heartbeat.ts";

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

test("a page hangs once it has been silent for long, but not while a question of the engine's stands over it", async () => {
  const heard = new Map<string, () => void>();
  const session = {
    send: () => new Promise(() => {}),
    on: (event: string, listener: () => void) => void heard.set(event, listener),
  } as unknown as Session;
  const tell = vi.fn();
  watchResponse(session, tell, 60_000);
  heard.get("Page.javascriptDialogOpening")?.();
  await vi.advanceTimersByTimeAsync(600_000);
  heard.get("Page.javascriptDialogClosed")?.();
  // Five ticks count 50,000, below the patience of 60,000; the ten minutes under the dialog added
  // nothing. The sixth reaches it, and later ticks tell nothing more.
  await vi.advanceTimersByTimeAsync(50_000);
  expect(tell).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(100_000);
  expect(tell.mock.calls).toEqual([["unresponsive"]]);
});
