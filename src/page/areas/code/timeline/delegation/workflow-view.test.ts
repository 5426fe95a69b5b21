/*
 * Checks which steps, attempts and final stage `workflowOf` finds for a call, and whether
 * `hasStopped` takes its answer as a stop. Small helpers build the calls and runs and reduce each
 * view to a short list, so that an expectation can be read at a glance. The runs take their
 * creation time from one rising counter, so a run has to be built at the point of the test where
 * it should begin.
 */
import { expect, test } from "vitest";
import type { SubagentRun } from "../../../../../shared/subagents/subagent-run.ts";
import type { WorkflowStepKind, WorkflowStepResult } from "../../../../../shared/workflows/step-result.ts";
import { newTool, newTurn } from "../../../../store/session/turn.ts";
import { hasStopped, workflowOf } from "./workflow-view.ts";

let moment = 0;
/**
 * Without `passed` the run is still going on. With it the run is completed, and only a `verify`
 * step carries the value in its result.
 */
const run = (
  [stepId, kind, epoch, runId = "w1"]: [string, WorkflowStepKind, number, string?],
  passed?: boolean,
) =>
  ({
    workflow: { runId, stepId, kind, epoch },
    createdAt: moment++,
    status: passed === undefined ? "running" : "completed",
    structuredResult: kind === "verify" ? ({ kind, passed, checks: [] } as WorkflowStepResult) : undefined,
  }) as SubagentRun;

/**
 * Without a status the call stays unanswered. The answer breaks off inside its first step, so
 * name, status and epoch have to be found before the list.
 */
const call = (name: string, args: object, status?: string, epoch = 1) => {
  const item = newTool({ callId: name, name, args: { ...args } });
  const output = `{"id":"w1","name":"mend","parentSessionId":"s","status":"${status}","epoch":${epoch},"steps":[{"id":"x"`;
  if (status) item.result.value = { output, isError: false };
  return item;
};

const inShort = (item: ReturnType<typeof call>, runs: SubagentRun[]) => {
  const turn = newTurn(null, [item]);
  // An unanswered call needs a running turn, or `workflowOf` would take it as over and name a
  // stage for it.
  turn.running.value = item.result.value === null;
  const { name, cells, stoppedAt } = workflowOf(item, turn, runs);
  const steps = Object.values(cells)
    .flat()
    .map(({ stepId, attempt, isFromBefore }) => `${stepId} ${isFromBefore ? "from before" : attempt}`);
  return [name, ...steps, stoppedAt ?? "on its way or done"];
};

test("each call shows its own part of a workflow that was taken up again", () => {
  const runs = [
    run(["places", "review", 1], true),
    run(["file", "review", 1], true),
    run(["mend", "fix", 1], true),
    run(["check", "verify", 1], false),
    run(["other", "review", 1, "w2"], true),
  ];
  const first = call("workflow_run", { name: "mend" }, "failed");
  const again = call("workflow_resume", { runId: "w1" });
  // `places` was created first, yet `file` leads, because reviews are sorted by id. The run of
  // `w2` is left out.
  const begun = ["file 1", "places 1", "mend 1", "check 1"];
  expect(inShort(first, runs)).toEqual(["mend", ...begun, "verify"]);

  // The resumption has no answer, so its epoch 2 is found from this run. Steps of epoch 1 then
  // count as from before, while `check` is at its second attempt.
  runs.push(run(["check", "verify", 2]));
  const kept = ["file from before", "places from before", "mend from before"];
  expect(inShort(again, runs)).toEqual(["", ...kept, "check 2", "on its way or done"]);
  runs.push(run(["check", "verify", 3], true));
  expect(inShort(call("workflow_resume", { runId: "w1" }, "completed", 3), runs)).toEqual([
    ...["mend", ...kept, "check 3", "on its way or done"],
  ]);
  expect(inShort(first, runs)).toEqual(["mend", ...begun, "verify"]);
});

test("a refused or stopped call shows nothing of the later one that resumes the workflow", () => {
  const failure = (name: string, args: object) => {
    const item = call(name, args);
    item.result.value = { output: "Inspect interrupted effects", isError: true };
    return item;
  };
  const first = call("workflow_run", { name: "mend" }, "interrupted");
  // The steps of epoch 1 would fit this call too, but the answer of `first` already tells of them.
  const refusedStart = failure("workflow_run", { name: "mend" });
  const [refused, stopped] = [1, 2].map(() => failure("workflow_resume", { runId: "w1" }));
  const last = call("workflow_resume", { runId: "w1" }, "completed", 3);
  const all = [refusedStart, first, refused, stopped, last].flatMap((item) => item ?? []);
  const runs = [run(["file", "review", 1], true), run(["mend", "fix", 1])];
  // This end lies before the runs of epoch 2, so the refused call finds none. `stopped` has no end
  // and gets epoch 2, since `last` tells of epoch 3.
  if (refused) refused.endedAt = moment++;
  runs.push(run(["mend", "fix", 2]), run(["mend", "fix", 3], true), run(["check", "verify", 3], true));
  const turn = newTurn(null, all);
  const shown = all.map((item) => {
    const { cells, stoppedAt } = workflowOf(item, turn, runs);
    return [cells.fix.map(({ attempt }) => attempt), cells.verify.length, stoppedAt];
  });
  expect(shown).toEqual([
    [[], 0, "review"],
    [[1], 0, "fix"],
    [[], 0, "review"],
    [[2], 0, "fix"],
    [[3], 1, undefined],
  ]);
});

test("a call that has not answered yet shows the workflow that began with it", () => {
  const earlier = run(["file", "review", 1, "w0"], true);
  const item = call("workflow_run", { name: "mend" });
  // `earlier` was created one moment before this and is left out. The next run gets exactly this
  // moment and still counts.
  item.startedAt = moment;
  expect(inShort(item, [earlier, run(["file", "review", 1], true), run(["mend", "fix", 1])])).toEqual([
    ...["mend", "file 1", "mend 1", "on its way or done"],
  ]);
});

test("without a record of its steps a workflow is what its call told", () => {
  const item = call("workflow_run", { name: "mend" }, "completed");
  const told = item.result.value?.output.replace(
    '{"id":"x"',
    '{"id":"file","kind":"review","status":"completed","attemptCount":1},{"id":"mend","kind":"fix","status":"completed"',
  );
  item.result.value = { output: told ?? "", isError: false };
  const view = () => workflowOf(item, newTurn(null, [item]), []);
  expect([view().told.map(({ stepId }) => stepId), view().stoppedAt]).toEqual([["file", "mend"], undefined]);
  // Only the first `completed` is replaced, which is the status of the workflow itself. Both steps
  // stay completed, and the later kind gives the stage.
  item.result.value = { output: told?.replace("completed", "failed") ?? "", isError: false };
  expect(view().stoppedAt).toBe("fix");
});

// `workflow_status` does not drive a workflow, so even `failed` is no stop there.
test.each([
  ["workflow_run", "completed", false],
  ["workflow_run", "interrupted", true],
  ["workflow_status", "failed", false],
])("%s that answers %s: %s", (name, status, stopped) => {
  expect(hasStopped(call(name, {}, status))).toBe(stopped);
});
