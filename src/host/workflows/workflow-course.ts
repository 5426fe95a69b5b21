/*
 * Drives a run from its first step to a released record. The run is registered as active while it
 * executes, reviews go first in parallel batches, and the other steps follow one by one. A failed
 * step aborts the shared controller and is written into the record instead of being thrown to the
 * caller. The folder is released only after the started steps have settled.
 */
import type { WorkflowRun } from "../../shared/workflows/workflow-run.ts";
import type { SubagentParent } from "../subagents/runs/manager-state.ts";
import {
  isAuthorized,
  type LiveWorkflow,
  recordedFailure,
  type WorkflowState,
  workflowCancelled,
  writeRun,
} from "./live-workflow.ts";
import { runStep } from "./workflow-step.ts";

/** Executes the run to its end and returns its record. Aborting the signal cancels the run. */
export async function launchWorkflow(
  workflows: WorkflowState,
  run: WorkflowRun,
  parent: SubagentParent,
  signal: AbortSignal | undefined,
): Promise<WorkflowRun> {
  const { store, active, ownerAlive } = workflows;
  const live: LiveWorkflow = { run, controller: new AbortController() };
  active.set(run.id, live);
  const stop = () => {
    try {
      store.cancel(run.id, run.parentSessionId, ownerAlive);
    } catch {
      // Stop the work even when the record can't be changed.
    }
    live.controller.abort();
  };
  // A signal that has already been aborted doesn't fire the event again, so the run must be
  // stopped directly.
  if (signal?.aborted) stop();
  else signal?.addEventListener("abort", stop, { once: true });
  try {
    return await drive(workflows, live, parent);
  } finally {
    signal?.removeEventListener("abort", stop);
    active.delete(run.id);
  }
}

async function drive(
  workflows: WorkflowState,
  live: LiveWorkflow,
  parent: SubagentParent,
): Promise<WorkflowRun> {
  try {
    const { steps, maxParallel } = live.run.definition;
    const reviews = steps.filter(({ kind }) => kind === "review");
    // With five reviews and a maxParallel of 2 the batches hold 2, 2 and 1. A batch starts once
    // the one before it has ended.
    for (let at = 0; at < reviews.length; at += maxParallel) {
      await runTogether(live, reviews.slice(at, at + maxParallel), (step) =>
        runStep(workflows, live, parent, step),
      );
    }
    // Skipping as many steps as there are reviews relies on the reviews standing first in the
    // definition.
    for (const step of steps.slice(reviews.length)) await runStep(workflows, live, parent, step);
    // The steps may all have succeeded although the record was cancelled or claimed meanwhile, so
    // it is read again before the run is called completed.
    if (!isAuthorized(workflows, live.run)) throw new Error(workflowCancelled());
    writeRun(workflows, live, { type: "completed" }, (run) => ({
      ...run,
      status: "completed",
      released: true,
      finishedAt: Date.now(),
    }));
  } catch (error) {
    live.controller.abort();
    writeRun(workflows, live, { type: "stopped" }, (run) => stoppedRun(run, recordedFailure(error)));
  }
  // This comes last, since it allows another workflow to use the folder.
  if (!live.run.released)
    writeRun(workflows, live, { type: "released" }, (run) => ({ ...run, released: true }));
  return live.run;
}

/** The first failure stops the other steps. Settles only once all of them have ended. */
async function runTogether<Step>(
  { controller }: LiveWorkflow,
  steps: readonly Step[],
  run: (step: Step) => Promise<void>,
): Promise<void> {
  // Errors are collected rather than thrown, because Promise.all would otherwise reject while
  // other steps are still working. The first entry is the earliest failure, not that of the first
  // step in the list; later ones are often just results of the abort.
  const failures: unknown[] = [];
  await Promise.all(
    steps.map(async (step) => {
      try {
        await run(step);
      } catch (error) {
        failures.push(error);
        controller.abort();
      }
    }),
  );
  if (failures.length > 0) throw failures[0];
}

/**
 * A cancelled run keeps its status. Otherwise a fix that was attempted but not completed leads to
 * "needs-reconciliation", while a failed review before any attempt at a fix leads to "failed".
 * Attempts from before a resume count as well.
 */
function stoppedRun(run: WorkflowRun, error: string): WorkflowRun {
  if (run.status === "cancelled") return run;
  const isUncertain = run.steps.some(
    ({ kind, status, attempts }) => kind !== "review" && status !== "completed" && attempts.length > 0,
  );
  return {
    ...run,
    status: isUncertain ? "needs-reconciliation" : "failed",
    error,
    finishedAt: Date.now(),
  };
}
