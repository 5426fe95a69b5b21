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

type Stretch = Pick<NonNullable<SubagentRun["workflow"]>, "runId" | "epoch">;
type RunOfStep = SubagentRun & Required<Pick<SubagentRun, "workflow">>;

/** Whether this call runs a workflow. */
export const drivesWorkflow = ({ name }: ToolItem) => name === "workflow_run" || name === "workflow_resume";

/** Whether the workflow ended before its last step was successful. */
export function hasStopped(item: Item): boolean {
  const status = item.kind === "tool" && drivesWorkflow(item) ? answered(item, "status") : undefined;
  return status !== undefined && status !== "completed";
}

/** The state of a call's workflow: each step with its latest attempt. `turns` may have other calls for it. */
export function workflowOf(
  item: ToolItem,
  turn: Turn,
  runs: Iterable<SubagentRun>,
  turns: readonly Turn[] = [turn],
): WorkflowView {
  const all = [...runs]
    .filter((run): run is RunOfStep => run.workflow !== undefined)
    .sort((a, b) => a.createdAt - b.createdAt);
  const { runId, epoch } = stretchOf(item, turn, all, turns) ?? { epoch: 0 };
  const own = all.filter(({ workflow }) => workflow.runId === runId && workflow.epoch <= epoch);
  const steps = new Map<string, WorkflowCell>();
  for (const run of own) {
    const { stepId, epoch: since } = run.workflow;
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
 * The workflow that the call ran, and the epoch: each resumption begins a new one. Only the answer tells them; for a
 * call that was stopped or still goes on they are found among the steps that began meanwhile, without those of which
 * another call tells. A refused call began nothing.
 */
function stretchOf(
  item: ToolItem,
  turn: Turn,
  runs: readonly RunOfStep[],
  turns: readonly Turn[],
): Stretch | undefined {
  const told = toldStretch(item);
  if (told) return told;
  const others = turns.flatMap(({ items }) => items.value).flatMap((other) => toldStretch(other) ?? []);
  const since = item.startedAt ?? turn.request?.at ?? 0;
  const until = item.endedAt ?? turn.endedAt ?? Number.POSITIVE_INFINITY;
  const mayBegin = ({ runId, epoch }: Stretch) =>
    item.name === "workflow_run" ? epoch === 1 : epoch > 1 && runId === item.args.runId;
  return runs
    .filter(({ createdAt }) => createdAt >= since && createdAt <= until)
    .map(({ workflow }) => workflow)
    .filter(mayBegin)
    .find(({ runId, epoch }) => !others.some((other) => other.runId === runId && other.epoch === epoch));
}

function toldStretch(item: Item): Stretch | undefined {
  if (item.kind !== "tool" || !drivesWorkflow(item)) return undefined;
  const runId = answered(item, "id");
  const epoch = item.name === "workflow_run" ? 1 : Number(answered(item, "epoch"));
  return runId && epoch ? { runId, epoch } : undefined;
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
