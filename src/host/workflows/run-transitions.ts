/*
 * Holds the rules for how a run record may move from one state to the next, and the changes for a
 * run whose owner has exited. One check compares the stored run with its successor and throws on a
 * forbidden difference. The recovery functions are pure: they return new values and leave writing
 * to the caller.
 */
import type { WorkflowAttempt, WorkflowRun, WorkflowRunStep } from "../../shared/workflows/workflow-run.ts";

/** The members of a run that never change. */
const FIXED_MEMBERS = [
  ...["id", "parentSessionId", "cwd", "workspaceRoot", "ownerPid", "ownerId", "epoch", "definition"],
  ...["parameters", "policy", "agents", "instructions", "instructionsHash", "createdAt", "journal"],
] as (keyof WorkflowRun)[];
/**
 * What an attempt was started with. Its other members may still change while it is running.
 */
const FIXED_INPUTS = [
  ...["number", "childRunId", "startedAt", "inputFingerprint", "workspaceBefore"],
] as (keyof WorkflowAttempt)[];

/** Throws if a change would alter the recorded history. Only steps that are running may still end. */
export function assertTransition(stored: WorkflowRun, next: WorkflowRun): void {
  if (!isSame(stored, next, FIXED_MEMBERS)) {
    throw new Error("Workflow transition changed immutable ownership or snapshot data.");
  }
  for (const [index, { attempts }] of stored.steps.entries()) {
    const later = next.steps[index]?.attempts;
    // An update may add at most one attempt to a step: with two stored attempts, two or three
    // pass, one or four throw.
    if (!later || (later.length !== attempts.length && later.length !== attempts.length + 1)) {
      throw new Error("Workflow attempt history cannot be removed or skipped.");
    }
    for (const [number, attempt] of attempts.entries()) {
      const changed = later[number];
      const isRunning = attempt.status === "running";
      // The comparison is by JSON text, so even another order of the members counts as a rewrite.
      if (!isRunning && JSON.stringify(changed) !== JSON.stringify(attempt)) {
        throw new Error("Recorded workflow attempts cannot be rewritten.");
      }
      if (isRunning && changed && !isSame(attempt, changed, FIXED_INPUTS)) {
        throw new Error("Workflow attempt inputs cannot change after dispatch.");
      }
    }
  }
  if (stored.released && !next.released) {
    throw new Error("Claim the workflow before reacquiring its workspace.");
  }
  // Cancellation stays in force here, whatever a step that ends late tries to write.
  if (stored.status === "cancelled" && next.status !== "cancelled") {
    throw new Error("Claim the workflow before resuming cancellation.");
  }
}

const isSame = <Value>(one: Value, other: Value, members: readonly (keyof Value)[]) =>
  members.every((member) => JSON.stringify(one[member]) === JSON.stringify(other[member]));

/** Marks the running steps of an owner that is gone as interrupted. */
export function interruptSteps(run: WorkflowRun, at: number): WorkflowRun {
  // Values that the attempt already has win over the defaults, so a recorded end time or error
  // isn't lost.
  const interrupt = (attempt: WorkflowAttempt): WorkflowAttempt =>
    attempt.status === "running"
      ? {
          ...attempt,
          status: "interrupted",
          finishedAt: attempt.finishedAt ?? at,
          error: attempt.error ?? "Workflow owner exited before recording completion.",
        }
      : attempt;
  const steps = run.steps.map(
    (step): WorkflowRunStep =>
      step.status === "running"
        ? { ...step, status: "interrupted", attempts: step.attempts.map(interrupt) }
        : step,
  );
  return { ...run, steps };
}

/**
 * Needs the run as its owner left it. After interruptSteps no step is "running" any more, and an
 * unfinished fix would pass for a plain interruption. Reviews don't count as effects.
 */
export function recoveredState({ steps }: WorkflowRun): Pick<WorkflowRun, "status"> & { error: string } {
  const isUncertain = steps.some(({ kind, status }) => kind !== "review" && status === "running");
  return isUncertain
    ? {
        status: "needs-reconciliation",
        error: "An external effect may have completed. Reconcile before retrying.",
      }
    : { status: "interrupted", error: "Workflow owner exited before completion." };
}
