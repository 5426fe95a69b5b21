import { workflowRunSummary } from "../../tools/delegation/workflow-summary.ts";
import {
  executeWorkflowTool,
  WORKFLOW_TOOL_NAMES,
  type WorkflowToolExecutor,
  workflowHostTools,
} from "../../tools/delegation/workflows.ts";
import type { WorkflowManager } from "../../workflows/workflow-manager.ts";
import { authorizeWorkflowReconciliation } from "../cards/host-approvals.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import type { TurnRun } from "../state/turns/turn-run.ts";
import { requireActiveTurn, type ToolFamily } from "./tool-families.ts";

/** Limit in bytes for a list in an answer. */
const MAX_LIST = 65_536;

/**
 * The manager of workflows is created at the first call that needs it: a damaged record of a workflow must not stop
 * every turn.
 */
export function workflowTools(
  engine: Engine,
  workflows: () => WorkflowManager,
  session: LiveSession,
  run: TurnRun,
): ToolFamily {
  const { id, mode } = session;
  const { turnId } = run;
  const executor: WorkflowToolExecutor = {
    save: (definition) => workflows().save(id, definition),
    list: () =>
      shortened(workflows().definitions(id), ({ name, description, parameters }) => {
        return { name, description, parameters };
      }),
    run: async (request, signal) => workflowRunSummary(await workflows().start(id, request, turnId, signal)),
    status: (runId) => {
      const found = workflows().status(id, runId);
      if (!Array.isArray(found)) return workflowRunSummary(found);
      return shortened(found.map(workflowRunSummary), ({ steps: _steps, ...run }) => run);
    },
    cancel: async (runId) => workflowRunSummary(await workflows().cancel(id, runId)),
    resume: async (request, signal) => {
      const { runId, reconciliation } = request;
      let epoch: number | undefined;
      if (reconciliation) {
        const owned = workflows().status(id, runId);
        if (Array.isArray(owned)) throw new Error("Workflow reconciliation requires one owned run.");
        // The person's approval holds for this state of the run only.
        epoch = owned.epoch;
        await authorizeWorkflowReconciliation(engine, session, run, { runId, reconciliation }, signal);
      }
      const approved = reconciliation !== undefined;
      return workflowRunSummary(await workflows().resume(id, request, turnId, signal, approved, epoch));
    },
  };
  return {
    tools: workflowHostTools(mode),
    takes: (name) => WORKFLOW_TOOL_NAMES.has(name),
    executor: async (name, args, signal) => {
      requireActiveTurn("workflow", session, run, signal);
      const answer = await executeWorkflowTool(name, args, executor, mode, signal);
      return { content: [{ type: "text", text: JSON.stringify(answer) }] };
    },
    options: { requireObjectArguments: true, rejectOversize: true },
  };
}

/**
 * Shortens the items of a list that is too long: definitions and runs are never removed, so one day the whole list
 * would fill the conversation.
 */
function shortened<Item>(list: readonly Item[], brief: (item: Item) => unknown): readonly unknown[] {
  return Buffer.byteLength(JSON.stringify(list)) > MAX_LIST ? list.map(brief) : list;
}
