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
  /** In place of the digest of the folder's repository. */
  fingerprint?(cwd: string): Promise<string>;
  /** The session's turn, as long as it goes on; throws otherwise. */
  parent(sessionId: string, turnId?: string, signal?: AbortSignal): SubagentParent;
  /** Answers the finished run of one step. */
  runChild(
    parent: SubagentParent,
    request: SubagentRunRequest,
    child: { childId: string; tag: WorkflowChildTag; authorized(): boolean },
    signal: AbortSignal,
  ): Promise<SubagentRun>;
}

/** A workflow that this process drives. */
export interface LiveWorkflow {
  /** As it was last written. */
  run: WorkflowRun;
  /** Ends all that the run has under way. */
  readonly controller: AbortController;
}

/** What the functions of a workflow's course share. */
export interface WorkflowState extends Omit<WorkflowManagerOptions, "fingerprint"> {
  fingerprint(cwd: string): Promise<string>;
  readonly active: Map<string, LiveWorkflow>;
}

/** Whether this process may go on with the run. */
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

/** Changes the run as it is stored: steps run side by side, and none may undo what another one wrote. */
export function writeRun(
  { store }: WorkflowState,
  live: LiveWorkflow,
  event: WorkflowEvent,
  change: (run: WorkflowRun) => WorkflowRun = (run) => run,
): void {
  live.run = store.update(live.run.id, live.run, change, event);
}

/** As much of a failure as a run can hold: whoever made it may have put a whole page into it. */
export const recordedFailure = (error: unknown) =>
  cutText(errorMessage(error).replaceAll("\0", ""), MAX_VALUE);

export const workflowCancelled = () => t("O fluxo foi cancelado.", "Workflow was cancelled.");
