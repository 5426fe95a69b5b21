/*
 * Checks that lastRuns goes by the end of a run rather than by its place in the list.
 */
import { expect, test } from "vitest";
import type { ScheduledRun, ScheduledRunStatus } from "../../../shared/schedules/scheduled-tasks.ts";
import { lastRuns } from "./state.ts";

test("a run stays in sight when the next ones are skipped because of it, also after its end", () => {
  const run = (taskId: string, status: ScheduledRunStatus, finishedAt: number | null) =>
    ({ taskId, status, finishedAt }) as ScheduledRun;
  const newestFirst = [
    run("a", "skipped", 5),
    run("b", "failed", 4),
    run("c", "skipped", 3),
    run("a", "needs-attention", null),
    run("b", "succeeded", 2),
    run("c", "succeeded", 6),
  ];
  // For "a" the unfinished run counts as ending last and beats the skip at 5. For "c" the success
  // at 6 beats the skip at 3, though it is listed later.
  const last = lastRuns(newestFirst);
  expect(["a", "b", "c"].map((task) => last.get(task)?.status)).toEqual([
    ...["needs-attention", "failed", "succeeded"],
  ]);
});
