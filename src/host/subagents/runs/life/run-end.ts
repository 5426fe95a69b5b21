import { t } from "../../../../shared/language/ui-language.ts";
import {
  isSubagentRunTerminal,
  type TerminalSubagentState,
} from "../../../../shared/prompts/subagent-names.ts";
import type { SubagentRun } from "../../../../shared/subagents/subagent-run.ts";
import { errorMessage } from "../../../../shared/text/error-message.ts";
import {
  validateWorkflowStepResult,
  type WorkflowStepResult,
} from "../../../../shared/workflows/step-result.ts";
import { log } from "../../../diagnostics/log.ts";
import { isOwn, type LiveSubagentRun, type ManagerState, type SubagentRunner } from "../manager-state.ts";
import { isGone } from "../parent-turns.ts";
import { deliverPending } from "../result-delivery.ts";
import { lastOf } from "./child-answer.ts";

const STORE_END_AGAIN_MS = [1000, 10_000, 60_000];
const MOST_OBJECTS_TRIED = 100;

/** Sends the run's state to the parent's conversation. */
export function publishRun(manager: ManagerState, run: SubagentRun): void {
  if (isGone(manager, run.parentSessionId)) return;
  manager.options.onEvent(run.parentSessionId, { type: "subagent-run", run }, run.parentTurnId);
}

/** Stores a change of the run, unless the run has ended or another process has taken it over. */
export function changeRun(manager: ManagerState, live: LiveSubagentRun, change: Partial<SubagentRun>): void {
  const updatedAt = Date.now();
  const wanted = { ...live.unstored, ...change, updatedAt };
  const stored = manager.store.update(live.run.id, (run) =>
    isSubagentRunTerminal(run.status) || !isOwn(manager, run) ? undefined : { ...run, ...wanted },
  );
  live.unstored = undefined;
  live.run = stored ?? { ...live.run, ...wanted };
  if (stored) publishRun(manager, stored);
}

/** Stores the progress of a running child. If that fails, the next change stores both. */
export function noteProgress(
  manager: ManagerState,
  live: LiveSubagentRun,
  change: Partial<SubagentRun>,
): void {
  try {
    changeRun(manager, live, change);
  } catch (error) {
    log("subagents", `Could not store the progress of run ${live.run.id}:`, errorMessage(error));
    live.unstored = { ...live.unstored, ...change };
    live.run = { ...live.run, ...change };
    publishRun(manager, live.run);
  }
}

/** Tells how far the child is. This makes pages that show the run read its conversation again. */
export function tellSteps(manager: ManagerState, live: LiveSubagentRun): void {
  if (live.settled) return;
  if (live.unstored) noteProgress(manager, live, {});
  else publishRun(manager, live.run);
}

/** Ends the run for whatever reason. Only the first call has an effect. */
export function finishRun(
  manager: ManagerState,
  live: LiveSubagentRun,
  outcome: Exclude<TerminalSubagentState, "interrupted">,
  message?: string,
): void {
  if (live.settled) return;
  live.settled = true;
  live.steps.end();
  live.ready.resolve();
  live.time?.pause();
  recordEnd(manager, live, outcome, message);
  closeInteractions(manager, live);
  manager.live.delete(live.run.id);
  if (live.run.workflow) void endChild(manager, live);
  live.done.resolve(structuredClone(live.run));
  if (live.run.mode === "background") {
    deliverPending(manager, live.run.parentSessionId).catch(() => undefined);
  }
}

/**
 * Tries again to store the end of a run, after a lock or a full disk prevented it. Otherwise the run would look busy
 * until the next start.
 */
export function storeEndLater(
  manager: ManagerState,
  ended: SubagentRun,
  reason: unknown,
  [wait, ...later]: readonly number[] = STORE_END_AGAIN_MS,
): void {
  log("subagents", `Could not store the end of run ${ended.id}:`, errorMessage(reason));
  if (wait === undefined) return;
  const { status, finishedAt, delivery, error } = ended;
  const store = () => {
    try {
      const change = { status, delivery, ...(finishedAt && { finishedAt }), ...(error && { error }) };
      const stored = manager.store.update(ended.id, (run) =>
        isSubagentRunTerminal(run.status) || !isOwn(manager, run)
          ? undefined
          : { ...run, ...change, updatedAt: Date.now() },
      );
      if (stored) publishRun(manager, stored);
    } catch (failure) {
      storeEndLater(manager, ended, failure, later);
    }
  };
  setTimeout(store, wait).unref();
}

/** Ends the child of a run that is over. Settles when its process has been killed. */
export function endChild(manager: ManagerState, live: LiveSubagentRun): Promise<void> {
  const { harness } = live;
  live.harness = undefined;
  if (harness) live.gone = stopHarness(manager, live, harness);
  return live.gone ?? Promise.resolve();
}

/** A child that still works is told to stop first: if it were killed at once, the commands it has started could go on. */
async function stopHarness(
  { stopping, disposed }: ManagerState,
  live: LiveSubagentRun,
  harness: SubagentRunner,
): Promise<void> {
  const { id, status, childSessionId } = live.run;
  if (!disposed && status !== "completed" && childSessionId !== undefined) {
    stopping.set(harness, live);
    await harness
      .cancel(childSessionId)
      .catch((error) => log("subagents", `Could not stop the work of run ${id}:`, errorMessage(error)));
    if (!stopping.delete(harness)) return;
  }
  void harness.dispose();
}

export const dispatchUnauthorized = () =>
  t("A execução do fluxo não está mais autorizada.", "Workflow dispatch is no longer authorized.");

function recordEnd(
  manager: ManagerState,
  live: LiveSubagentRun,
  outcome: Exclude<TerminalSubagentState, "interrupted">,
  message: string | undefined,
): void {
  const { run } = live;
  const step = outcome === "completed" && run.workflow ? stepOutcome(live) : undefined;
  const status = step && "error" in step ? "failed" : outcome;
  const error = step && "error" in step ? step.error : message;
  const isDropped =
    status === "cancelled" || manager.disposed || manager.stoppedParents.has(run.parentSessionId);
  // Then it gets the result as the answer to its call.
  const isAwaited = [...live.waits].some(({ aborted }) => !aborted);
  const finishedAt = Date.now();
  try {
    changeRun(manager, live, {
      status,
      finishedAt,
      result: lastOf(live.answer.texts.join("\n\n")),
      ...(step && "result" in step && { structuredResult: step.result }),
      ...(error !== undefined && { error }),
      ...((isDropped || isAwaited) && { delivery: { ...run.delivery, state: "suppressed" } }),
    });
  } catch (failure) {
    live.run = {
      ...live.run,
      status: "failed",
      finishedAt,
      error: couldNotPersist() + errorMessage(failure),
      delivery: { ...run.delivery, state: "suppressed" },
    };
    storeEndLater(manager, live.run, failure);
    void endChild(manager, live);
  }
}

/** The result of a workflow's step, or why its answer can't be used. */
function stepOutcome(live: LiveSubagentRun): { result: WorkflowStepResult } | { error: string } {
  if (live.authorized?.() === false) return { error: dispatchUnauthorized() };
  if (live.finalResponse?.tooLarge) {
    return { error: t("O resultado da etapa excede 256 KiB.", "The step result exceeds 256 KiB.") };
  }
  const answer = objectIn(live.finalResponse?.text ?? live.answer.texts.at(-1) ?? "");
  if (answer === undefined) {
    return {
      error: t(
        "O agente desta etapa respondeu sem o resultado em JSON de que o fluxo precisa.",
        "This step's agent answered without the JSON result that the workflow needs.",
      ),
    };
  }
  try {
    return { result: validateWorkflowStepResult(answer, live.run.workflow?.kind) };
  } catch (error) {
    return { error: errorMessage(error) };
  }
}

/** The JSON object at the end of an answer. Models often write a sentence before it, or a code fence around it. */
function objectIn(answer: string): unknown {
  const end = answer.lastIndexOf("}") + 1;
  for (const { index } of [...answer.matchAll(/\{\s*"/g)].slice(0, MOST_OBJECTS_TRIED)) {
    try {
      return JSON.parse(answer.slice(index, end));
    } catch {
      // The sentence before the object may contain braces too.
    }
  }
  return undefined;
}

/** Removes the child's open questions and approvals from the parent's conversation. */
function closeInteractions(manager: ManagerState, { run, interactions }: LiveSubagentRun): void {
  for (const [requestID, { kind }] of interactions) {
    manager.options.onEvent(
      run.parentSessionId,
      kind === "question"
        ? { type: "question-resolved", requestID, rejected: true }
        : { type: "permission-resolved", requestID, reply: "reject", withdrawn: true },
      run.parentTurnId,
    );
  }
  interactions.clear();
}

const couldNotPersist = () =>
  t("Não foi possível salvar a conclusão do subagente. ", "Could not persist child completion. ");
