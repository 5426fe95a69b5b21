/*
 * Runs the host's storage against a fake request that fails once, and checks that the failure is
 * reported and the write repeated.
 */
import { expect, test, vi } from "vitest";
import type { Host } from "../../host/bridge.ts";
import { hostStorage } from "./host-storage.ts";

test("what the disk refuses is told, and tried again until there is room", async () => {
  vi.useFakeTimers();
  const request = vi.fn().mockRejectedValueOnce(new Error("The disk is full.")).mockResolvedValue({});
  const storage = hostStorage({ bootstrap: {}, request } as unknown as Host);
  storage.setItem("draft", "an hour of thoughts");
  await vi.advanceTimersByTimeAsync(0);
  expect(storage.problem?.value).toBe("The disk is full.");
  // Passes the retry after 3000 ms; since that one succeeds, the remaining seven seconds bring no
  // third request.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(storage.problem?.value).toBeNull();
  expect(request).toHaveBeenCalledTimes(2);
  expect(request).toHaveBeenLastCalledWith("app/window/keep", {
    name: "draft",
    value: "an hour of thoughts",
  });
  vi.useRealTimers();
});
