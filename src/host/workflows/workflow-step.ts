/*
 * Takes one workflow step from its checks through a child agent to a recorded outcome. runStep
 * compares the workspace with the run's last fingerprint, settles agent and inputs, opens an
 * attempt, waits for the child and then closes that attempt. State lives in the run held by
 * LiveWorkflow: changes to it go through writeRun, as copies made by withStep and withLast. The
 * attempt must be open before the child's request is built, because the store accepts a large
 * input file just for a running attempt.
 */
import { randomUUID } from "node:crypto";
import { t } from "../../shared/language/ui-language.ts";
import type { SubagentInfo } from "../../shared/subagents/subagent-definition.ts";
import { validateWorkflowStepResult, type WorkflowStepKind } from "../../shared/workflows/step-result.ts";
import { renderWorkflowAssignment, type WorkflowStep } from "../../shared/workflows/workflow-definition.ts";
import type { WorkflowAttempt, WorkflowRun, WorkflowRunStep } from "../../shared/workflows/workflow-run.ts";
import { READ_ONLY_TOOLS } from "../harness/child/command/tool-policy.ts";
import type { SubagentParent } from "../subagents/runs/manager-state.ts";
import type { SubagentRunRequest } from "../tools/delegation/subagents.ts";
import { jsonDigest } from "./durable-record.ts";
import {
  isAuthorized,
  type LiveWorkflow,
  recordedFailure,
  type WorkflowState,
  workflowCancelled,
  writeRun,
} from "./live-workflow.ts";

/**
 * Counts characters of the JSON text, not bytes. Text of exactly this length still goes inline,
 * and assertReadable and childRequest must agree on that limit.
 */
const MAX_INLINE_CONTEXT = 100_000;

/** Runs one step, unless it is completed. An error is recorded and thrown. */
export async function runStep(
  workflows: WorkflowState,
  live: LiveWorkflow,
  parent: SubagentParent,
  step: WorkflowStep,
): Promise<void> {
  // A resumed run can meet steps that are already done. They keep their result and get no new
  // attempt.
  if (runStepOf(live.run, step.id).status === "completed") return;
  assertActive(workflows, live);
  const before = await workflows.fingerprint(live.run.cwd);
  // Asked again because the run may have been stopped while the fingerprint was being taken.
  assertActive(workflows, live);
  // The stored value is the workspace as the last finished step left it, so a difference means
  // that something else changed the files. No attempt exists yet, so none has to be closed.
  if (before !== live.run.workspaceFingerprint) {
    throw new Error(t("O diretório mudou durante o fluxo.", "The workspace changed during the workflow."));
  }
  const agent = agentFor(live.run, step);
  const inputs = inputsOf(live.run, step.kind);
  // Comes before beginAttempt, so a step refused here leaves no attempt in the record.
  assertReadable(live.run, agent, JSON.stringify(inputs));
  const childId = randomUUID();
  // Stays outside the try block: if this write fails, there is no open attempt for stopAttempt to
  // close.
  beginAttempt(workflows, live, step, childId, before);
  try {
    const result = await runAgent(workflows, live, parent, step, { agent, inputs, childId });
    await completeAttempt(workflows, live, step, before, result);
  } catch (error) {
    // The record gets the error as text, while the caller still receives the original error.
    stopAttempt(workflows, live, step, recordedFailure(error));
    throw error;
  }
}

/** A hash of all that an attempt depends on. Its result is used again only while this stays the same. */
export function inputFingerprint(run: WorkflowRun, stepId: string, workspace: string): string {
  const { definition, parameters, agents, policy, instructionsHash, steps } = run;
  const kind = steps.find(({ id }) => id === stepId)?.kind;
  // Reviews depend on no step, a fix on the reviews, and a verification on both reviews and fixes.
  // With steps style, logic, fix and verify, the hash for fix covers two results and the one for
  // verify covers three.
  const isEarlier = (other: WorkflowStepKind) =>
    other === "review" ? kind !== "review" : other === "fix" && kind === "verify";
  return jsonDigest({
    definition,
    parameters,
    agent: agents[stepId],
    policy,
    instructionsHash,
    workspace,
    dependencies: steps
      .filter((step) => isEarlier(step.kind))
      .map(({ attempts }) => attempts.at(-1)?.result ?? null),
  });
}

/**
 * An unknown step id ends with the same message as a cancelled run.
 */
function runStepOf({ steps }: WorkflowRun, stepId: string): WorkflowRunStep {
  const step = steps.find(({ id }) => id === stepId);
  if (!step) throw new Error(workflowCancelled());
  return step;
}

function assertActive(workflows: WorkflowState, live: LiveWorkflow): void {
  if (live.controller.signal.aborted || !isAuthorized(workflows, live.run)) {
    throw new Error(workflowCancelled());
  }
}

/** The step's agent as it was when the run began. For a review it gets only tools that read. */
function agentFor({ agents, policy }: WorkflowRun, { id, agent: name, kind }: WorkflowStep): SubagentInfo {
  // Agents are kept by step id, so two steps that name the same agent each have their own entry.
  // The name serves just for the error.
  const agent = agents[id];
  if (!agent) throw new Error(unavailableAgent(name));
  if (kind !== "review") return agent;
  // "inherit" is turned into the policy's list first, since the filter needs a list. A policy with
  // read and edit leaves a review with read alone.
  const tools = agent.tools === "inherit" ? policy.tools : agent.tools;
  return { ...agent, tools: tools.filter((tool) => READ_ONLY_TOOLS.includes(tool)) };
}

export const unavailableAgent = (name: string) =>
  t(`Agente indisponível: ${name}`, `Unavailable agent: ${name}`);

/**
 * Leaving out the step's own kind keeps a review from seeing another review that happened to
 * finish sooner, so its inputs don't depend on timing.
 */
const inputsOf = ({ parameters, steps }: WorkflowRun, kind: WorkflowStepKind) => ({
  parameters,
  dependencies: steps
    .filter((step) => step.kind !== kind && step.status === "completed")
    .map(({ id: stepId, attempts }) => ({ stepId, result: attempts.at(-1)?.result })),
});

/** Throws if the inputs are too large for the prompt and the agent may not read files. */
function assertReadable({ policy }: WorkflowRun, { tools }: SubagentInfo, context: string): void {
  // The policy has the last word: an agent that lists read itself still can't use it when the
  // policy lacks it.
  const mayRead = policy.tools.includes("read") && (tools === "inherit" || tools.includes("read"));
  if (context.length <= MAX_INLINE_CONTEXT || mayRead) return;
  throw new Error(
    t(
      "Esta etapa precisa da ferramenta read para consultar os resultados completos.",
      "This step requires the read tool to inspect the complete results.",
    ),
  );
}

function beginAttempt(
  workflows: WorkflowState,
  live: LiveWorkflow,
  { id }: WorkflowStep,
  childRunId: string,
  workspaceBefore: string,
): void {
  // Taken before the write, so it describes what the attempt starts from. Attempt numbers begin at
  // 1 and earlier attempts are kept.
  const fingerprint = inputFingerprint(live.run, id, workspaceBefore);
  writeRun(workflows, live, { type: "step-started", stepId: id }, (run) =>
    withStep(run, id, (step) => ({
      ...step,
      status: "running",
      attempts: [
        ...step.attempts,
        {
          number: step.attempts.length + 1,
          childRunId,
          status: "running",
          startedAt: Date.now(),
          inputFingerprint: fingerprint,
          workspaceBefore,
        },
      ],
    })),
  );
}

async function runAgent(
  workflows: WorkflowState,
  live: LiveWorkflow,
  parent: SubagentParent,
  step: WorkflowStep,
  { agent, inputs, childId }: { agent: SubagentInfo; inputs: unknown; childId: string },
) {
  const { run, controller } = live;
  const { id: runId, epoch, parentSessionId, parentTurnId, policy, instructions } = run;
  const { kind, id: stepId } = step;
  // Order matters: the values recorded in the run come after the live parent's and replace them,
  // so a resumed step works under the run's own policy, session and instructions.
  const childParent: SubagentParent = {
    ...parent,
    ...policy,
    sessionId: parentSessionId,
    turnId: parentTurnId,
    instructions,
    definitions: [agent],
  };
  const child = {
    childId,
    tag: { runId, stepId, epoch, kind },
    // A function rather than a value, so the answer reflects the moment of asking.
    authorized: () => isAuthorized(workflows, run),
  };
  const request = childRequest(workflows, run, step, inputs);
  const { status, structuredResult, error } = await workflows.runChild(
    childParent,
    request,
    child,
    controller.signal,
  );
  // Must precede the validation, since a child that was stopped may have no result. Without an
  // error text, a cancelled child gives "Workflow child cancelled."
  if (status !== "completed") throw new Error(error ?? `Workflow child ${status}.`);
  return validateWorkflowStepResult(structuredResult, kind);
}

function childRequest(
  { store }: WorkflowState,
  run: WorkflowRun,
  { id, agent, kind, assignment }: WorkflowStep,
  inputs: unknown,
): SubagentRunRequest {
  const inline = JSON.stringify(inputs);
  const pieces = [renderWorkflowAssignment(assignment, run.parameters), "\n\n", resultInstructions(kind)];
  let context = inline;
  if (inline.length > MAX_INLINE_CONTEXT) {
    // The number of attempts equals the number of the newest one, which beginAttempt has just
    // added. writeContext refuses any other.
    const attempt = runStepOf(run, id).attempts.length;
    const inputsFile = store.writeContext(run.id, run, id, attempt, inputs);
    context = JSON.stringify({
      inputsFile,
      instructions:
        "Read this JSON file in full, in bounded chunks if needed. It contains the complete parameters and typed dependency results.",
    });
    pieces.push(
      "\nYour complete structured inputs are in the inputsFile referenced in the supplied context. Read them before starting work; do not infer or skip omitted findings.",
    );
  }
  return { agent, assignment: pieces.join(""), context, mode: "foreground" };
}

async function completeAttempt(
  workflows: WorkflowState,
  live: LiveWorkflow,
  { id, kind }: WorkflowStep,
  before: string,
  result: NonNullable<WorkflowAttempt["result"]>,
): Promise<void> {
  // Measured after the child has ended. A review must leave the workspace as it was, while a fix
  // or a verification may change it.
  const after = await workflows.fingerprint(live.run.cwd);
  if (kind === "review" && after !== before) {
    throw new Error(t("O diretório mudou durante a revisão.", "The workspace changed during review."));
  }
  if (!isAuthorized(workflows, live.run)) throw new Error(workflowCancelled());
  // A verification that reports failure is still a valid result: it is stored with the attempt,
  // but the step counts as failed.
  const passed = result.kind !== "verify" || result.passed;
  const status = passed ? "completed" : "failed";
  const type = passed ? "step-completed" : "verification-failed";
  const outcome = { status, finishedAt: Date.now(), workspaceAfter: after, result } as const;
  // Step and workspace fingerprint change in one write. The next runStep compares against this
  // value, so a fix's own edits aren't mistaken for foreign ones.
  writeRun(workflows, live, { type, stepId: id }, (run) => ({
    ...withStep(run, id, (step) => ({ ...step, status, attempts: withLast(step, outcome) })),
    workspaceFingerprint: after,
  }));
  // Thrown after the result is stored. runStep then calls stopAttempt, which finds the step no
  // longer running and leaves its outcome alone.
  if (!passed) throw new Error(t("A verificação falhou.", "Verification failed."));
}

function stopAttempt(
  workflows: WorkflowState,
  live: LiveWorkflow,
  { id }: WorkflowStep,
  error: string,
): void {
  // The abort signal decides between the two: an error that arrives after an abort is recorded as
  // a cancellation. The run's workspace fingerprint stays at the last checkpoint.
  const status = live.controller.signal.aborted ? "cancelled" : "failed";
  const outcome = { status, finishedAt: Date.now(), error } as const;
  writeRun(workflows, live, { type: "step-stopped", stepId: id, detail: error }, (run) =>
    withStep(run, id, (step) =>
      step.status === "running" ? { ...step, status, attempts: withLast(step, outcome) } : step,
    ),
  );
}

const withStep = (run: WorkflowRun, id: string, change: (step: WorkflowRunStep) => WorkflowRunStep) => ({
  ...run,
  steps: run.steps.map((step) => (step.id === id ? change(step) : step)),
});

/**
 * Merges the outcome into the newest attempt and keeps its number, start time and child id. An
 * empty list stays empty.
 */
const withLast = ({ attempts }: WorkflowRunStep, outcome: Partial<WorkflowAttempt>) =>
  attempts.map((attempt, index) => (index === attempts.length - 1 ? { ...attempt, ...outcome } : attempt));

function resultInstructions(kind: WorkflowStepKind): string {
  const example = JSON.stringify(RESULT_EXAMPLES[kind]);
  const tail =
    kind === "review"
      ? "Each finding must contain file, line, message and severity (info, warning or error). You have read-only tools."
      : "Do not publish, push, send messages, or perform unrelated external effects. Any permitted tool effects still follow the parent permission policy.";
  return `This is the ${kind} stage of a durable workflow. Return only one JSON object in your final assistant message matching this shape: ${example}. Do not claim checks passed without executing them. ${tail}`;
}

/**
 * Sent to the child as the shape to follow, so each entry must fit what validateWorkflowStepResult
 * accepts for its kind.
 */
const RESULT_EXAMPLES = {
  review: { kind: "review", findings: [] },
  fix: { kind: "fix", summary: "Describe the changes or why no change was necessary.", files: [] },
  verify: {
    kind: "verify",
    passed: true,
    checks: [{ name: "Describe the check", passed: true, details: "Record the observed evidence." }],
  },
};
