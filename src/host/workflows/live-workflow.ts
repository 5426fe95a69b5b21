import { t } from "../../shared/language/ui-language.ts";
import type { SubagentRun, WorkflowChildTag } from "../../shared/subagents/subagent-run.ts";
import { cutText } from "../../shared/text/cut-text.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { MAX_VALUE } from "../../shared/workflows/workflow-definition.ts";
import type { WorkflowRun } from "../../shared/workflows/workflow-run.ts";
import type { SubagentParent } from "../subagents/runs/manager-state.ts";
import type { OwnerTest } from "../subagents/runs/records/owner-alive.ts";
import type { SubagentRunRequest } from "../tools/delegation/subagents.ts";
import type { WorkflowEvent, WorkflowStore } from "./workflow-store.ts";

export interface WorkflowManagerOptions {
  store: WorkflowStore;
  ownerId: string;
  ownerAlive: OwnerTest;
  /** Used instead of the hash of the folder's repository. */
  fingerprint?(cwd: string): Promise<string>;
  /** The session's current turn; throws once it is over. */
  parent(sessionId: string, turnId?: string, signal?: AbortSignal): SubagentParent;
  /** Runs one step and returns its finished run. */
  runChild(
    parent: SubagentParent,
    request: SubagentRunRequest,
    child: { childId: string; tag: WorkflowChildTag; authorized(): boolean },
    signal: AbortSignal,
  ): Promise<SubagentRun>;
}

/** A workflow that this process executes. */
export interface LiveWorkflow {
  /** The record as it was last written. */
  run: WorkflowRun;
  /** Ends everything that the run has started. */
  readonly controller: AbortController;
}

/** The state that the functions of a workflow share. */
export interface WorkflowState extends Omit<WorkflowManagerOptions, "fingerprint"> {
  fingerprint(cwd: string): Promise<string>;
  readonly active: Map<string, LiveWorkflow>;
}

/** Whether this process may continue the run. */
export function isAuthorized({ store }: WorkflowState, run: WorkflowRun): boolean {
  const stored = store.read(run.id);
  return (
    stored?.status === "running" &&
    !stored.released &&
    stored.ownerId === run.ownerId &&
    stored.ownerPid === process.pid &&
    stored.epoch === run.epoch
  );
}

/** Changes the stored run, not a copy: steps run in parallel, and must not undo each other's changes. */
export function writeRun(
  { store }: WorkflowState,
  live: LiveWorkflow,
  event: WorkflowEvent,
  change: (run: WorkflowRun) => WorkflowRun = (run) => run,
): void {
  live.run = store.update(live.run.id, live.run, change, event);
}

/** An error's message, cut to the length that a record can hold. */
export const recordedFailure = (error: unknown) =>
  cutText(errorMessage(error).replaceAll("\0", ""), MAX_VALUE);

export const workflowCancelled = () => t("O fluxo foi cancelado.", "Workflow was cancelled.");
