/*
 * Checks the stored record of a workflow run, both member by member and for agreement between its
 * parts. The head comes first, then the definition, because parameters, agents, steps and journal
 * are all compared with it. Steps and attempts are matched by position, agents by step id. The
 * released flag and the epoch are passed down from the run, since they limit what attempts and
 * events may contain. Nothing is repaired or filled in: a record either passes as it is and is
 * cloned, or the first broken rule throws.
 */
import { isAgentPluginId, SUBAGENT_COLORS, SUBAGENT_THOUGHT_LEVELS } from "../prompts/subagent-names.ts";
import { PERMISSION_MODES } from "../settings/settings.ts";
import type { SubagentInfo } from "../subagents/subagent-definition.ts";
import type { SubagentRunPolicy } from "../subagents/subagent-run.ts";
import type { JsonRecord } from "../text/json-values.ts";
import type { WorkflowStepKind, WorkflowStepResult } from "./step-result.ts";
import { validateWorkflowStepResult } from "./step-result.ts";
import {
  boundedJson,
  check,
  choice,
  integer,
  list,
  optional,
  record,
  shape,
  text,
  timestamp,
} from "./value-rules.ts";
import {
  agentName,
  MAX_VALUE,
  MAX_WORKFLOW_STEPS,
  resolveWorkflowParameters,
  validateWorkflowDefinition,
  type WorkflowDefinition,
  type WorkflowParameters,
} from "./workflow-definition.ts";

export const MAX_RUN_BYTES = 8_388_608;
export const MAX_ATTEMPTS = 64;
const MAX_INSTRUCTIONS = 524_288;
/** Limit for one agent. */
const MAX_TOOLS = 256;
/** Limit for the session, since connectors may provide hundreds. */
const MAX_POLICY_TOOLS = 4096;
const MAX_SHORT = 1024;
const MAX_ID = 128;
const RUN_ID = /^[A-Za-z0-9][A-Za-z0-9_-]{0,127}$/;

const RUN_STATUSES = [
  "running",
  "completed",
  "failed",
  "cancelled",
  "interrupted",
  "needs-reconciliation",
] as const;
const STEP_STATUSES = ["pending", "running", "completed", "failed", "cancelled", "interrupted"] as const;
type WorkflowRunStatus = (typeof RUN_STATUSES)[number];
type WorkflowStepStatus = (typeof STEP_STATUSES)[number];

/**
 * The optional members depend on the status: a completed attempt needs result, finishedAt and
 * workspaceAfter, while one with another status may lack them.
 */
export interface WorkflowAttempt {
  number: number;
  /** The run of the step's subagent. */
  childRunId?: string;
  status: Exclude<WorkflowStepStatus, "pending">;
  startedAt: number;
  finishedAt?: number;
  /** A digest of the step's input. */
  inputFingerprint: string;
  workspaceBefore: string;
  workspaceAfter?: string;
  result?: WorkflowStepResult;
  error?: string;
}

/**
 * The status repeats that of the last attempt, except for a pending step, which may have no
 * attempts or only earlier ones.
 */
export interface WorkflowRunStep {
  id: string;
  kind: WorkflowStepKind;
  status: WorkflowStepStatus;
  /** The oldest first. */
  attempts: WorkflowAttempt[];
}

/**
 * Sequence numbers start at 1 and have no gaps, so an event's position in the journal gives its
 * number.
 */
export interface WorkflowRunEvent {
  type: string;
  stepId?: string;
  detail?: string;
  sequence: number;
  at: number;
  epoch: number;
}

/** A run of a workflow, with everything it depends on as it was at the start. */
export interface WorkflowRun {
  schemaVersion: 1;
  id: string;
  parentSessionId: string;
  /** The turn that started or last resumed it. */
  parentTurnId: string;
  cwd: string;
  /** The root folder of the repository. */
  workspaceRoot?: string;
  ownerPid: number;
  ownerId: string;
  /** Increased with each new owner. */
  epoch: number;
  definition: WorkflowDefinition;
  parameters: WorkflowParameters;
  policy: SubagentRunPolicy;
  /** The subagent of each step, by the step's id. */
  agents: Record<string, SubagentInfo>;
  instructions: string;
  instructionsHash: string;
  /** Identifies the workspace's state at the end of the run's last step. */
  workspaceFingerprint: string;
  status: WorkflowRunStatus;
  /** Other workflows may use the workspace. */
  released: boolean;
  createdAt: number;
  updatedAt: number;
  steps: WorkflowRunStep[];
  journal: WorkflowRunEvent[];
  finishedAt?: number;
  error?: string;
}

/**
 * A member added to WorkflowRun must be listed here, or among the optional ones in
 * validateWorkflowRun, because shape refuses unknown members. Listing it here also makes records
 * without it invalid.
 */
const RUN_MEMBERS = [
  ...["schemaVersion", "id", "parentSessionId", "parentTurnId", "cwd", "ownerPid", "ownerId", "epoch"],
  ...["definition", "parameters", "policy", "agents", "instructions", "instructionsHash", "status"],
  ...["released", "createdAt", "updatedAt", "workspaceFingerprint", "steps", "journal"],
];

/** A checked copy of the value; throws when it is no valid record. */
export function validateWorkflowRun(value: unknown): WorkflowRun {
  boundedJson(value, MAX_RUN_BYTES);
  const run = shape(value, RUN_MEMBERS, ["finishedAt", "error", "workspaceRoot"], "run");
  checkHead(run);
  const definition = validateWorkflowDefinition(run.definition);
  const parameters = resolveWorkflowParameters(definition, run.parameters);
  const stored = record(run.parameters, "parameter values");
  // Resolving fills in defaults, so it would hide a value that the record lacks. Unknown names
  // have already been refused, so equal counts mean equal names. If "count" has a default and only
  // "what" is stored, the counts are 1 and 2, and the record is refused.
  check(Object.keys(stored).length === Object.keys(parameters).length, "incomplete parameter snapshot");
  checkPolicy(run.policy);
  // The working folder is stored twice, and both copies must be the same text.
  check((run.policy as SubagentRunPolicy).cwd === run.cwd, "policy workspace");
  checkAgents(run.agents, definition);
  const steps = list(run.steps, MAX_WORKFLOW_STEPS, "run steps");
  // Equal lengths are needed before the loop below, which walks the definition's steps and would
  // overlook surplus run steps.
  check(steps.length === definition.steps.length, "run steps");
  const released = run.released === true;
  for (const [index, step] of definition.steps.entries()) checkStep(steps[index], step, released);
  checkJournal(run.journal, definition, run.epoch as number);
  // The cast holds because checkStep has accepted each entry by now.
  const isComplete = (steps as WorkflowRunStep[]).every(({ status }) => status === "completed");
  // This goes in one direction: a completed run needs all steps completed, but a run whose steps
  // are all completed may still have another status, such as "running".
  check(run.status !== "completed" || isComplete, "run completion");
  return structuredClone(value) as WorkflowRun;
}

function checkHead(run: JsonRecord): void {
  check(run.schemaVersion === 1 && typeof run.released === "boolean", "run version or release");
  // text runs first and throws for anything but a string, so the pattern isn't applied to a value
  // converted to text.
  check(RUN_ID.test(text(run.id, MAX_ID, "run id")), "run id");
  for (const key of ["parentSessionId", "parentTurnId", "cwd", "ownerId"]) text(run[key], MAX_VALUE, key);
  optional(run, "workspaceRoot", (value) => text(value, MAX_VALUE, "workspaceRoot"));
  for (const key of ["instructionsHash", "workspaceFingerprint"]) text(run[key], MAX_SHORT, key);
  text(run.instructions, MAX_INSTRUCTIONS, "instructions", { blank: true });
  for (const key of ["ownerPid", "epoch"]) integer(run[key], 1, Number.MAX_SAFE_INTEGER, key);
  for (const key of ["createdAt", "updatedAt"]) timestamp(run[key], key);
  optional(run, "finishedAt", (value) => timestamp(value, "finishedAt"));
  optional(run, "error", (value) => text(value, MAX_VALUE, "error", { blank: true }));
  choice(run.status, RUN_STATUSES, "status");
  // A running run keeps its workspace. With any other status, the workspace may be released or
  // still held.
  check(run.status !== "running" || !run.released, "running workspace release");
}

function checkPolicy(value: unknown): void {
  const members = ["cwd", "model", "mode", "permissionMode", "tools"];
  const policy = shape(value, members, ["thoughtLevel", "scheduledRunId"], "policy");
  text(policy.cwd, MAX_VALUE, "policy cwd");
  text(policy.model, MAX_SHORT, "policy model");
  optional(policy, "thoughtLevel", (level) => text(level, MAX_SHORT, "thoughtLevel"));
  choice(policy.mode, ["build", "plan"], "policy mode");
  choice(policy.permissionMode, PERMISSION_MODES, "permission mode");
  for (const tool of list(policy.tools, MAX_POLICY_TOOLS, "tools")) text(tool, MAX_SHORT, "tool");
  optional(policy, "scheduledRunId", (id) => text(id, MAX_SHORT, "scheduledRunId"));
}

function checkAgents(value: unknown, definition: WorkflowDefinition): void {
  const agents = record(value, "agent snapshots");
  // Step ids are unique, so an equal count together with the lookup of each id below rules out
  // surplus snapshots.
  check(Object.keys(agents).length === definition.steps.length, "agent snapshots");
  for (const { id, agent } of definition.steps) {
    // A missing snapshot becomes undefined, which checkAgent refuses with the same label as a
    // malformed one. The own-member test keeps inherited members of the object out.
    const snapshot = checkAgent(Object.hasOwn(agents, id) ? agents[id] : undefined);
    check(snapshot.name === agent, "agent snapshot name");
  }
}

/**
 * The members an agent snapshot must have; checkAgent adds the two optional ones. Any other member
 * makes the snapshot invalid, and with it the whole run.
 */
const AGENT_MEMBERS = [
  ...["schemaVersion", "name", "description", "enabled", "color", "model", "thoughtLevel", "tools"],
  ...["maxTurns", "timeoutSeconds", "systemPrompt", "id", "source", "revision", "effective"],
];

function checkAgent(value: unknown): JsonRecord {
  const agent = shape(value, AGENT_MEMBERS, ["overridden", "shadowedBy"], "agent snapshot");
  const flags = typeof agent.enabled === "boolean" && typeof agent.effective === "boolean";
  check(agent.schemaVersion === 1 && flags, "agent snapshot");
  // Kept because the rule for the source below depends on the name.
  const name = agentName(agent.name, "agent name");
  for (const key of ["description", "systemPrompt"]) {
    text(agent[key], MAX_INSTRUCTIONS, `agent ${key}`, { blank: true });
  }
  for (const key of ["id", "model", "revision"]) text(agent[key], 4096, `agent ${key}`);
  choice(agent.color, SUBAGENT_COLORS, "agent color");
  choice(agent.thoughtLevel, SUBAGENT_THOUGHT_LEVELS, "agent thought level");
  // Either the word "inherit" or a list of tool names. An empty list is valid too.
  if (agent.tools !== "inherit") {
    for (const tool of list(agent.tools, MAX_TOOLS, "agent tools")) text(tool, MAX_SHORT, "agent tool");
  }
  integer(agent.maxTurns, 1, 10_000, "agent maxTurns");
  // At most one day.
  integer(agent.timeoutSeconds, 1, 86_400, "agent timeoutSeconds");
  checkSource(agent.source, name, "agent source");
  optional(agent, "overridden", (flag) => check(typeof flag === "boolean", "agent overridden"));
  // Describes another agent by id, name and source. Its source is checked against its own name,
  // not against that of the agent holding this member.
  optional(agent, "shadowedBy", (winner) => {
    const shadow = shape(winner, ["id", "name", "source"], [], "agent shadow");
    text(shadow.id, 4096, "agent shadow id");
    checkSource(shadow.source, agentName(shadow.name, "agent shadow name"), "agent shadow source");
  });
  return agent;
}

/** The source and the name of an agent must contain the same plugin id, or none. */
function checkSource(value: unknown, agent: string, label: string): void {
  const source = shape(value, ["scope", "path"], ["pluginId"], label);
  choice(source.scope, ["preset", "personal", "project", "plugin"], `${label} scope`);
  text(source.path, MAX_VALUE, `${label} path`);
  // With the plugin id "kit", the name "kit:lint" passes, while "lint" and "other:lint" are
  // refused. In the other scopes, both a pluginId member and a colon in the name are refused.
  if (source.scope === "plugin") {
    const { pluginId } = source;
    check(isAgentPluginId(pluginId) && agent.startsWith(`${pluginId}:`), `${label} pluginId`);
  } else check(!Object.hasOwn(source, "pluginId") && !agent.includes(":"), label);
}

function checkStep(
  value: unknown,
  expected: { id: string; kind: WorkflowStepKind },
  released: boolean,
): void {
  const step = shape(value, ["id", "kind", "status", "attempts"], [], "run step");
  check(step.id === expected.id && step.kind === expected.kind, "run step identity");
  const status = choice(step.status, STEP_STATUSES, "step status");
  const attempts = list(step.attempts, MAX_ATTEMPTS, "attempts");
  for (const [index, attempt] of attempts.entries()) {
    // Attempts are numbered from 1, the array from 0.
    checkAttempt(attempt, index + 1, expected.kind, released);
  }
  const last = (attempts as WorkflowAttempt[]).at(-1)?.status;
  // Without attempts, last is undefined, so "pending" is the one status that passes. A pending
  // step with a failed attempt is valid as well, but its last attempt can't be running. For the
  // other statuses, a step and its last attempt must change together in the record.
  check(status === "pending" ? last !== "running" : last === status, "step attempt state");
}

function checkAttempt(value: unknown, number: number, kind: WorkflowStepKind, released: boolean): void {
  const attempt = shape(
    value,
    ["number", "status", "startedAt", "inputFingerprint", "workspaceBefore"],
    ["childRunId", "finishedAt", "workspaceAfter", "result", "error"],
    "attempt",
  );
  check(attempt.number === number, "attempt sequence");
  // An attempt exists once it has started, so the step status "pending" is left out.
  const status = choice(
    attempt.status,
    STEP_STATUSES.filter((known) => known !== "pending"),
    "attempt status",
  );
  timestamp(attempt.startedAt, "attempt startedAt");
  optional(attempt, "finishedAt", (at) => timestamp(at, "attempt finishedAt"));
  for (const key of ["inputFingerprint", "workspaceBefore"]) text(attempt[key], MAX_SHORT, key);
  optional(attempt, "workspaceAfter", (digest) => text(digest, MAX_SHORT, "workspaceAfter"));
  optional(attempt, "childRunId", (id) => text(id, MAX_ID, "childRunId"));
  optional(attempt, "error", (error) => text(error, MAX_VALUE, "attempt error", { blank: true }));
  // optional discards what its rule returns, so the outcome is carried out of the callback in this
  // variable. It stays false when there is no result or the result is of another kind.
  let failedVerification = false;
  optional(attempt, "result", (stored) => {
    // The result must be of the step's kind: a fix summary in a review step throws.
    const result = validateWorkflowStepResult(stored, kind);
    failedVerification = result.kind === "verify" && !result.passed;
  });
  if (status === "completed") {
    const isWhole = ["result", "finishedAt", "workspaceAfter"].every((key) => Object.hasOwn(attempt, key));
    check(isWhole, "incomplete completion");
    // A verification that didn't pass may be stored, but not in a completed attempt. Since a
    // completed step needs a completed last attempt, it can't complete the step or the run either.
    check(!failedVerification, "failed verification completion");
  }
  // Release opens the workspace to other workflows, so none of the attempts, earlier ones
  // included, may still be running in it.
  check(!released || status !== "running", "release before step disposal");
}

function checkJournal(value: unknown, { steps }: WorkflowDefinition, epoch: number): void {
  for (const [index, entry] of list(value, 4096, "journal").entries()) {
    const event = shape(entry, ["sequence", "at", "epoch", "type"], ["stepId", "detail"], "event");
    check(event.sequence === index + 1, "journal sequence");
    timestamp(event.at, "event timestamp");
    // An event can't have a later epoch than the run: at epoch 3, events may carry 1 to 3.
    integer(event.epoch, 1, epoch, "event epoch");
    text(event.type, 128, "event type");
    // An event may do without a step, but one that it names must exist in the definition.
    optional(event, "stepId", (id) =>
      check(
        steps.some((step) => step.id === id),
        "event stepId",
      ),
    );
    optional(event, "detail", (detail) => text(detail, MAX_VALUE, "event detail", { blank: true }));
  }
}
