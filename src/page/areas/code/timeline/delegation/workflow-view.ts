import { isSubagentRunTerminal } from "../../../../../shared/prompts/subagent-names.ts";
import type { SubagentRun } from "../../../../../shared/subagents/subagent-run.ts";
import { str } from "../../../../../shared/text/json-values.ts";
import { WORKFLOW_STEP_KINDS, type WorkflowStepKind } from "../../../../../shared/workflows/step-result.ts";
import type { Item, ToolItem, Turn } from "../../../../store/session/turn.ts";

/** A step of a workflow, with the subagent's run. */
export interface WorkflowCell {
  stepId: string;
  run: SubagentRun;
  /** The result already existed when this call resumed the workflow. */
  isFromBefore: boolean;
  attempt: number;
}

export interface ToldStep {
  stepId: string;
  kind: WorkflowStepKind;
  status: string;
}

interface WorkflowView {
  /** A call that resumes a workflow only has its name in the answer. */
  name: string;
  cells: Record<WorkflowStepKind, WorkflowCell[]>;
  /** The steps as the answer describes them, for a session without their records, such as one that branched off. */
  told: ToldStep[];
  /** The stage at which an incomplete workflow ended. */
  stoppedAt: WorkflowStepKind | undefined;
}

type RunOfStep = SubagentRun & Required<Pick<SubagentRun, "workflow">>;

/** Whether this call runs a workflow. */
export const drivesWorkflow = ({ name }: ToolItem) => name === "workflow_run" || name === "workflow_resume";

/** Whether the workflow ended before its last step was successful. */
export function hasStopped(item: Item): boolean {
  const status = item.kind === "tool" && drivesWorkflow(item) ? answered(item, "status") : undefined;
  return status !== undefined && status !== "completed";
}

/** The state of a call's workflow: each step with its latest attempt. */
export function workflowOf(item: ToolItem, turn: Turn, runs: Iterable<SubagentRun>): WorkflowView {
  const all = [...runs].filter((run): run is RunOfStep => run.workflow !== undefined);
  const id = idOf(item, turn, all);
  const own = all.filter(({ workflow }) => workflow.runId === id).sort((a, b) => a.createdAt - b.createdAt);
  const last = Math.max(1, ...own.map(({ workflow }) => workflow.epoch));
  const epoch = item.name === "workflow_run" ? 1 : Number(answered(item, "epoch") ?? last);
  const steps = new Map<string, WorkflowCell>();
  for (const run of own) {
    const { stepId, epoch: since } = run.workflow;
    if (since > epoch) continue;
    const attempt = (steps.get(stepId)?.attempt ?? 0) + 1;
    steps.set(stepId, { stepId, run, isFromBefore: since < epoch, attempt });
  }
  const cells = { review: [], fix: [], verify: [] } as WorkflowView["cells"];
  for (const cell of steps.values()) cells[cell.run.workflow?.kind ?? "review"].push(cell);
  // Parallel reviews start in a random order, so they are sorted by id.
  cells.review.sort((a, b) => a.stepId.localeCompare(b.stepId));
  const isOver = item.result.value !== null || !turn.running.value;
  const told = own.length === 0 ? toldSteps(item) : [];
  const isComplete = cells.verify.some(isPassed) || (told.length > 0 && !hasStopped(item));
  const begun = [
    ...own.map(({ workflow }) => workflow),
    ...told.filter(({ status }) => status !== "pending"),
  ];
  const reached =
    WORKFLOW_STEP_KINDS.findLast((kind) => begun.some((step) => step.kind === kind)) ?? "review";
  const name = str(item.args.name) || (answered(item, "name") ?? "");
  return { name, cells, told, stoppedAt: isOver && !isComplete ? reached : undefined };
}

/** Whether the step's result allows the next step. */
export function isPassed({ run }: WorkflowCell): boolean {
  const result = run.structuredResult;
  return run.status === "completed" && (result?.kind !== "verify" || result.passed);
}

export const isUnderWay = ({ run }: WorkflowCell) => !isSubagentRunTerminal(run.status);

/**
 * The id of the call's workflow. Before the answer, only a call that resumes a workflow contains it; for a new one it
 * is found among the runs.
 */
function idOf(item: ToolItem, { request }: Turn, runs: readonly RunOfStep[]): string | undefined {
  const known = str(item.args.runId) || answered(item, "id");
  if (known) return known;
  const since = item.startedAt ?? request?.at ?? 0;
  return runs.filter(({ createdAt }) => createdAt >= since).sort((a, b) => a.createdAt - b.createdAt)[0]
    ?.workflow.runId;
}

/** A value at the beginning of the answer; its end may be cut. */
function answered({ result }: ToolItem, key: "id" | "name" | "status" | "epoch"): string | undefined {
  const output = result.value?.isError ? "" : (result.value?.output ?? "");
  return new RegExp(`^[^[]*?"${key}":"?([\\w-]+)`).exec(output)?.[1];
}

function toldSteps({ result }: ToolItem): ToldStep[] {
  const steps = (result.value?.output ?? "").matchAll(/"id":"([^"]+)","kind":"([^"]+)","status":"([^"]+)"/g);
  return [...steps].flatMap(([, stepId = "", name, status = ""]) => {
    const kind = WORKFLOW_STEP_KINDS.find((known) => known === name);
    return kind ? [{ stepId, kind, status }] : [];
  });
}
