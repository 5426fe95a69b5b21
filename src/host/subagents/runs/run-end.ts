/*
 * Brings a live run to its end: the outcome is stored and published, open requests are closed,
 * waiters are released and background results go to delivery. finishRun drives these steps
 * synchronously, and changeRun is the path by which they reach the store. The live entry's `run`
 * mirrors the stored record, except when storing fails and only memory holds the outcome.
 */
import { t } from "../../../shared/language/ui-language.ts";
import { isSubagentRunTerminal, type TerminalSubagentState } from "../../../shared/prompts/subagent-names.ts";
import type { SubagentRun } from "../../../shared/subagents/subagent-run.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import {
  validateWorkflowStepResult,
  type WorkflowStepResult,
} from "../../../shared/workflows/step-result.ts";
import { lastOf } from "./child-answer.ts";
import { isOwn, type LiveSubagentRun, type ManagerState } from "./manager-state.ts";
import { isGone } from "./parent-turns.ts";
import { deliverPending } from "./result-delivery.ts";

/** Tells the parent's conversation how the run stands. */
export function publishRun(manager: ManagerState, run: SubagentRun): void {
  if (isGone(manager, run.parentSessionId)) return;
  manager.options.onEvent(run.parentSessionId, { type: "subagent-run", run }, run.parentTurnId);
}

/** A run that has ended, or that another process has taken over, stays as it is stored. */
export function changeRun(manager: ManagerState, live: LiveSubagentRun, change: Partial<SubagentRun>): void {
  const updatedAt = Date.now();
  // The store returns the unchanged record when the callback declines, so `live.run` then takes on
  // what is stored. Undefined means that the record no longer exists: the change stays in memory
  // and nothing is published.
  const stored = manager.store.update(live.run.id, (run) =>
    isSubagentRunTerminal(run.status) || !isOwn(manager, run) ? undefined : { ...run, ...change, updatedAt },
  );
  live.run = stored ?? { ...live.run, ...change, updatedAt };
  if (stored) publishRun(manager, stored);
}

/** Ends the run, whatever ended it. Only the first end counts. */
export function finishRun(
  manager: ManagerState,
  live: LiveSubagentRun,
  outcome: Exclude<TerminalSubagentState, "interrupted">,
  message?: string,
): void {
  if (live.settled) return;
  // Set before anything else, so that a callback that ends the run again returns at once.
  live.settled = true;
  live.ready.resolve();
  clearTimeout(live.timeout);
  // Must come before delivery, which looks only at stored runs that have ended, and before `done`
  // resolves with `live.run`.
  recordEnd(manager, live, outcome, message);
  closeInteractions(manager, live);
  manager.live.delete(live.run.id);
  if (live.run.workflow) disposeChild(live);
  // Waiters get a copy, because records from the store are shared and must not be changed.
  live.done.resolve(structuredClone(live.run));
  if (live.run.mode === "background") {
    deliverPending(manager, live.run.parentSessionId).catch(() => undefined);
  }
}

export function disposeChild(live: LiveSubagentRun): void {
  const { harness } = live;
  // Cleared before the call, so a second disposal does nothing. That happens when saving a
  // workflow step fails: recordEnd disposes the child, then finishRun asks again.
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
  // A completed workflow step still has to give a valid answer. If its text is not JSON,
  // "completed" becomes "failed" with the parser's message, and no structured result is stored.
  const step = outcome === "completed" && run.workflow ? stepOutcome(live) : undefined;
  const status = step && "error" in step ? "failed" : outcome;
  const error = step && "error" in step ? step.error : message;
  // Suppressed results are not sent to the parent as messages.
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
    // Saving can throw, for instance when the record exceeds 4 MiB. The failure is then kept in
    // memory, so that finishRun can go on and waiters still get an ended run.
    live.run = {
      ...live.run,
      status: "failed",
      finishedAt,
      error: couldNotPersist() + errorMessage(failure),
      delivery: { ...run.delivery, state: "suppressed" },
    };
    disposeChild(live);
  }
}

/** What a workflow's step answered, when it is what the workflow goes on with. */
function stepOutcome(live: LiveSubagentRun): { result: WorkflowStepResult } | { error: string } {
  // A run without an `authorized` check counts as authorized.
  if (live.authorized?.() === false) return { error: dispatchUnauthorized() };
  if (live.finalResponse?.tooLarge) {
    return { error: t("O resultado da etapa excede 256 KiB.", "The step result exceeds 256 KiB.") };
  }
  // Without a final response the last part is used. With neither, the empty text fails to parse
  // and becomes the step's error.
  const answer = (live.finalResponse?.text ?? [...live.parts.values()].at(-1) ?? "").trim();
  // A fenced answer such as "```json", a line with {"a":1} and a closing "```" is reduced to
  // {"a":1}. A fence with another language tag stays and fails to parse.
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
  // Each request is reported as rejected under the id that the parent knows, not the child's own.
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
