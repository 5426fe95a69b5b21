/*
 * Feeds run events to a SessionProgress whose store remembers nothing, and checks the order of the
 * runs and the time that many take.
 */
import { expect, test } from "vitest";
import type { AgentEvent } from "../../../shared/protocol/agent-events.ts";
import { SessionProgress } from "./session-progress.ts";

test("each run is known as it was told last, and thousands of them cost no more than a few", () => {
  const progress = new SessionProgress({ working: () => [], noteWork: () => {} });
  const note = (id: string, status: string) =>
    progress.note("s", { type: "subagent-run", run: { id, status } } as unknown as AgentEvent);
  const started = performance.now();
  for (let count = 0; count < 30_000; count++) note(`r${count}`, "running");
  expect(performance.now() - started).toBeLessThan(2000);
  // Its former entry is deleted before the new one is set, so r0 moves to the end.
  note("r0", "completed");
  expect(progress.runs("s")).toHaveLength(30_000);
  expect(progress.runs("s").at(-1)).toEqual({ id: "r0", status: "completed" });
});
