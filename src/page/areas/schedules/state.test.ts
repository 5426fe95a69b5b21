import { expect, test } from "vitest";
import type { ScheduledRun, ScheduledRunStatus } from "../../../shared/schedules/scheduled-tasks.ts";
import { lastRuns } from "./state.ts";

test("a run that waits for the person stays in sight when the next ones are skipped", () => {
  const run = (taskId: string, status: ScheduledRunStatus) => ({ taskId, status }) as ScheduledRun;
  const newestFirst = [
    run("a", "skipped"),
    run("b", "failed"),
    run("a", "needs-attention"),
    run("b", "succeeded"),
  ];
  const last = lastRuns(newestFirst);
  expect([last.get("a")?.status, last.get("b")?.status]).toEqual(["needs-attention", "failed"]);
});
