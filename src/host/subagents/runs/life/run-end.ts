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
import { isOwn, type LiveSubagentRun, type ManagerState } from "../manager-state.ts";
import { isGone } from "../parent-turns.ts";
import { deliverPending } from "../result-delivery.ts";
import { lastOf } from "./child-answer.ts";

const STORE_END_AGAIN_MS = [1000, 10_000, 60_000];

/** Tells the parent's conversation how the run stands. */
export function publishRun(manager: ManagerState, run: SubagentRun): void {
  if (isGone(manager, run.parentSessionId)) return;
  manager.options.onEvent(run.parentSessionId, { type: "subagent-run", run }, run.parentTurnId);
}

/** A run that has ended, or that another process has taken over, stays as it is stored. */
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

/** What a child at work reports. A record that can't be written just then does not end it: the next change stores both. */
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

/** Ends the run, whatever ended it. Only the first end counts. */
export function finishRun(
  manager: ManagerState,
  live: LiveSubagentRun,
  outcome: Exclude<TerminalSubagentState, "interrupted">,
  message?: string,
): void {
  if (live.settled) return;
  live.settled = true;
  live.ready.resolve();
  clearTimeout(live.timeout);
  recordEnd(manager, live, outcome, message);
  closeInteractions(manager, live);
  manager.live.delete(live.run.id);
  if (live.run.workflow) disposeChild(live);
  live.done.resolve(structuredClone(live.run));
  if (live.run.mode === "background") {
    deliverPending(manager, live.run.parentSessionId).catch(() => undefined);
  }
}

/**
 * Tries again to store the end of a run: its record would look busy until the next start, since a lock was held or a
 * disk was full for a moment.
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

export function disposeChild(live: LiveSubagentRun): void {
  const { harness } = live;
  live.harness = undefined;
  harness?.dispose();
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
  const finishedAt = Date.now();
  try {
    changeRun(manager, live, {
      status,
      finishedAt,
      result: lastOf([...live.parts.values()].join("\n\n")),
      ...(step && "result" in step && { structuredResult: step.result }),
      ...(error !== undefined && { error }),
      ...(isDropped && { delivery: { ...run.delivery, state: "suppressed" } }),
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
    disposeChild(live);
  }
}

/** What a workflow's step answered, when it is what the workflow goes on with. */
function stepOutcome(live: LiveSubagentRun): { result: WorkflowStepResult } | { error: string } {
  if (live.authorized?.() === false) return { error: dispatchUnauthorized() };
  if (live.finalResponse?.tooLarge) {
    return { error: t("O resultado da etapa excede 256 KiB.", "The step result exceeds 256 KiB.") };
  }
  const answer = (live.finalResponse?.text ?? [...live.parts.values()].at(-1) ?? "").trim();
  const json = answer.startsWith("```")
    ? answer.replace(/^```(?:json)?\s*\n/, "").replace(/\n?```$/, "")
    : answer;
  try {
    return { result: validateWorkflowStepResult(JSON.parse(json), live.run.workflow?.kind) };
  } catch (error) {
    return { error: errorMessage(error) };
  }
}

/** The parent still shows what the child had asked. */
function closeInteractions(manager: ManagerState, { run, interactions }: LiveSubagentRun): void {
  for (const [requestID, { kind }] of interactions) {
    manager.options.onEvent(
      run.parentSessionId,
      kind === "question"
        ? { type: "question-resolved", requestID, rejected: true }
        : { type: "permission-resolved", requestID, reply: "reject" },
      run.parentTurnId,
    );
  }
  interactions.clear();
}

const couldNotPersist = () =>
  t("Não foi possível salvar a conclusão do subagente. ", "Could not persist child completion. ");
