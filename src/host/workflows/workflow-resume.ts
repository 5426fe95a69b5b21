/*
 * Decides whether a stopped run may continue and prepares its record for that. The checks come in
 * two parts, one on the session's permissions and the evidence, the other on the folder's hash and
 * the saved results. Only after both, and after the run has been claimed, should it be reopened,
 * since reopening writes to the store. Completed steps keep their results, and the rest become
 * pending with their old attempts preserved.
 */
import { t } from "../../shared/language/ui-language.ts";
import type { WorkflowRun, WorkflowRunStep } from "../../shared/workflows/workflow-run.ts";
import type { SubagentParent } from "../subagents/runs/manager-state.ts";
import type { WorkflowReconciliation } from "../tools/delegation/workflows.ts";
import { jsonDigest } from "./durable-record.ts";
import type { LiveWorkflow, WorkflowState } from "./live-workflow.ts";
import { writeRun } from "./live-workflow.ts";
import { inputFingerprint } from "./workflow-step.ts";

/**
 * Compared with the length of the string, so it limits UTF-16 units and not bytes.
 */
const MAX_EVIDENCE = 8192;

export interface WorkflowResumeRequest {
  runId: string;
  /** What the agent found out about the effects of interrupted steps. */
  reconciliation?: WorkflowReconciliation[];
}

/** Throws for a run that might repeat an effect without approval, or rely on outdated results. */
export function assertResumable(
  parent: SubagentParent,
  run: WorkflowRun,
  reconciliation: readonly WorkflowReconciliation[],
): void {
  // Permissions come first; evidence can't make up for a missing one.
  assertPolicy(parent, run);
  const uncertain = run.steps.filter(isUncertain);
  const evidence = new Map(reconciliation.map((entry) => [entry.stepId, entry.evidence]));
  // Evidence must belong to an uncertain step. An entry for a review or a completed step is
  // rejected, not ignored.
  const isSound = ({ stepId, evidence: text }: WorkflowReconciliation) =>
    uncertain.some(({ id }) => id === stepId) && text.trim() !== "" && text.length <= MAX_EVIDENCE;
  // Two entries for the same step collapse into one in the map, so a size of 1 against a length of
  // 2 reveals the duplicate.
  if (evidence.size < reconciliation.length || !reconciliation.every(isSound)) {
    throw new Error(t("Evidência de reconciliação inválida.", "Invalid reconciliation evidence."));
  }
  // The opposite direction: the entries given are sound, but an uncertain step without one still
  // blocks the run.
  if (uncertain.some(({ id }) => !evidence.has(id))) {
    throw new Error(
      t(
        "Inspecione os efeitos interrompidos e forneça evidência aprovada antes de repetir.",
        "Inspect interrupted effects and supply approved reconciliation evidence before retrying.",
      ),
    );
  }
}

/** Throws if the workspace or the inputs have changed since the results were made. */
export function assertUnchanged(run: WorkflowRun, workspace: string): void {
  if (workspace !== run.workspaceFingerprint) {
    throw new Error(
      t(
        "O diretório mudou desde o último ponto salvo. Restaure esse estado ou inicie um novo fluxo.",
        "The workspace changed since the last checkpoint. Restore that state or start a new workflow.",
      ),
    );
  }
  for (const { id, status, attempts } of run.steps) {
    if (status !== "completed") continue;
    const last = attempts.at(-1);
    // The last attempt is the one whose result counts. Its input hash is computed again from the
    // run and the folder state recorded before that attempt, and must come out the same.
    if (last?.result && last.inputFingerprint === inputFingerprint(run, id, last.workspaceBefore)) continue;
    throw new Error(
      t(
        "Os resultados salvos não correspondem às entradas do fluxo.",
        "Saved results do not match the workflow inputs.",
      ),
    );
  }
}

/** Restarts a claimed run: completed steps stay, all others begin again. */
export function reopenRun(
  workflows: WorkflowState,
  claimed: WorkflowRun,
  parent: SubagentParent,
  workspaceFingerprint: string,
  reconciliation: readonly WorkflowReconciliation[],
): WorkflowRun {
  // This controller exists because writeRun expects a live workflow. It isn't registered as
  // active; launchWorkflow creates the one that stops the steps.
  const live: LiveWorkflow = { run: claimed, controller: new AbortController() };
  const detail = JSON.stringify(reconciliation.map(({ stepId, evidence }) => ({ stepId, evidence })));
  // Taking finishedAt and error out of the copied members removes them from the record, so the
  // running workflow doesn't carry the end of its previous course.
  writeRun(workflows, live, { type: "resumed", detail }, ({ finishedAt, error, ...run }) => ({
    ...run,
    status: "running",
    released: false,
    parentTurnId: parent.turnId,
    workspaceFingerprint,
    steps: run.steps.map((step) => (step.status === "completed" ? step : pendingAgain(step))),
  }));
  return live.run;
}

/** Whether the step may have changed something without its end being recorded. */
const isUncertain = ({ kind, status, attempts }: WorkflowRunStep) =>
  kind !== "review" && status !== "completed" && attempts.length > 0;

/**
 * The attempts stay in the record, since assertTransition refuses a shorter history. One that is
 * still marked as running is closed as interrupted, so that the next attempt doesn't stand beside
 * an open one.
 */
function pendingAgain(step: WorkflowRunStep): WorkflowRunStep {
  const finishedAt = Date.now();
  const attempts = step.attempts.map((attempt) =>
    attempt.status === "running" ? { ...attempt, status: "interrupted" as const, finishedAt } : attempt,
  );
  return { ...step, status: "pending", attempts };
}

/** Throws unless the session still has all the permissions that the run began with. */
function assertPolicy(parent: SubagentParent, run: WorkflowRun): void {
  // A session in bypass mode may continue a run of any permission mode, and a run begun with
  // "always-ask" may continue in any session mode; otherwise the modes must be equal. Additional
  // tools do no harm, but a missing one does: a run recorded with "read" and "edit" can't continue
  // in a session that has just "read". The folder and the instructions must match exactly.
  const { policy } = run;
  const isAllowed =
    parent.cwd === run.cwd &&
    (parent.permissionMode === "bypass" ||
      policy.permissionMode === "always-ask" ||
      parent.permissionMode === policy.permissionMode) &&
    policy.tools.every((tool) => parent.tools.includes(tool)) &&
    jsonDigest(parent.instructions) === run.instructionsHash;
  if (isAllowed) return;
  throw new Error(
    t(
      "A política ou as instruções atuais não permitem retomar este fluxo.",
      "Current policy or instructions do not permit resuming this workflow.",
    ),
  );
}
