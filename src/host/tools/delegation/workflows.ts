/*
 * Describes the workflow tools to the model and turns its calls into checked requests for an
 * executor. As with the subagent tools, one table supplies both the offered schemas and the
 * argument names accepted at execution. The agent mode is applied twice, once when the tools are
 * offered and once when a call arrives. Run parameters and reconciliation entries are checked here
 * in full, while a definition to be saved goes to the executor as received.
 */
import { t } from "../../../shared/language/ui-language.ts";
import { asArray, asRecord, type JsonRecord } from "../../../shared/text/json-values.ts";
import type { AgentMode } from "../../../shared/timeline/timeline-item.ts";
import type { WorkflowParameters } from "../../../shared/workflows/workflow-definition.ts";
import { argumentsWith, filledText, hasOnlyKeys } from "../arguments.ts";
import type { HostToolDefinition } from "../host-tool-definition.ts";
import { choiceSchema, integerSchema, listSchema, objectSchema, textSchema } from "../tool-schema.ts";
import { agentNameSchema } from "./subagents.ts";
import { WORKFLOW_SAVE_DESCRIPTION } from "./workflow-guidance.ts";

const MAX_NAME = 64;
const MAX_RUN_ID = 256;
const MAX_EVIDENCE = 4096;
const MAX_VALUE = 32_768;
const MAX_PARAMETERS = 64;
const MAX_PARAMETERS_BYTES = 512 * 1024;
const MAX_STEPS = 16;
/**
 * Groups of lowercase letters and digits joined by single hyphens: "fix-2" matches, while "Fix",
 * "fix--2" and "-fix" do not. Workflow names and step ids share this form.
 */
const NAME_PATTERN = "^[a-z0-9]+(?:-[a-z0-9]+)*$";
/**
 * One letter and up to 63 further characters, so at most 64 in total.
 */
const PARAMETER_PATTERN = "^[A-Za-z][A-Za-z0-9_]{0,63}$";
/**
 * These names have a special meaning on JavaScript objects. The pattern alone would let
 * "prototype" and "constructor" through.
 */
const REFUSED_PARAMETERS = ["__proto__", "prototype", "constructor"];

/** The outcome of checking what an interrupted step has changed. */
export interface WorkflowReconciliation {
  stepId: string;
  evidence: string;
}

/** Carries out the workflow tools for a conversation's turn. The answers are sent to the model unchanged. */
export interface WorkflowToolExecutor {
  /** Checks the definition that the model wrote, and stores it. */
  save(definition: unknown): unknown;
  list(): unknown;
  run(request: { name: string; parameters: WorkflowParameters }, signal: AbortSignal): unknown;
  /** Without an id: all runs started in the conversation. */
  status(runId?: string): unknown;
  cancel(runId: string): unknown;
  resume(request: { runId: string; reconciliation?: WorkflowReconciliation[] }, signal: AbortSignal): unknown;
}

const name = textSchema(1, MAX_NAME, { pattern: NAME_PATTERN });
const runId = textSchema(1, MAX_RUN_ID);
/**
 * The text may be empty here, unlike names and assignments, because an empty string is a valid
 * parameter value.
 */
const primitive = { anyOf: [textSchema(0, MAX_VALUE), { type: "number" }, { type: "boolean" }] };
/**
 * Used with two kinds of value: declarations with a type and default in a definition, and plain
 * values in a run. Both thus get the same rules for names and number of entries.
 */
const parameterMap = (value: JsonRecord): JsonRecord => ({
  type: "object",
  propertyNames: { pattern: PARAMETER_PATTERN },
  additionalProperties: value,
  maxProperties: MAX_PARAMETERS,
});
const step = objectSchema(
  {
    id: name,
    kind: choiceSchema("review", "fix", "verify"),
    agent: agentNameSchema,
    assignment: textSchema(1, MAX_VALUE),
  },
  ["id", "kind", "agent", "assignment"],
);
/**
 * The schema limits each field, but cannot express the order of the steps. The minimum of 3
 * follows from the smallest workflow: one review, one fix and one verify.
 */
const definition = objectSchema(
  {
    schemaVersion: { type: "integer", enum: [1] },
    name,
    description: textSchema(0, 4096),
    parameters: parameterMap(
      objectSchema({ type: choiceSchema("string", "number", "boolean"), default: primitive }, ["type"]),
    ),
    steps: listSchema(step, 3, MAX_STEPS),
    maxParallel: integerSchema(1, 4),
  },
  ["schemaVersion", "name", "description", "parameters", "steps", "maxParallel"],
);
/**
 * Leaving reconciliation out is allowed, but an empty list is not. The maximum equals that of the
 * steps, as each step can appear only once.
 */
const reconciliation = listSchema(
  objectSchema({ stepId: name, evidence: textSchema(1, MAX_EVIDENCE) }, ["stepId", "evidence"]),
  1,
  MAX_STEPS,
);

const WORKFLOW_HOST_TOOLS: readonly HostToolDefinition[] = [
  {
    name: "workflow_save",
    label: "Save workflow",
    loadMode: "full",
    description: WORKFLOW_SAVE_DESCRIPTION,
    parameters: objectSchema({ definition }, ["definition"]),
  },
  {
    name: "workflow_list",
    label: "List workflows",
    loadMode: "full",
    description:
      "List saved review/fix/verify workflow definitions from shared personal storage. Running one resolves agent roles and permissions in the current workspace.",
    parameters: objectSchema(),
  },
  {
    name: "workflow_run",
    label: "Run workflow",
    loadMode: "full",
    description:
      "Run a saved workflow by name with typed parameter values in a Git workspace, using current agent roles and parent permissions. Reviews run with bounded parallelism, then fix and verify run serially in foreground. Waits for completion and returns typed step results and the durable run ID. Stop cancels the run. Do not overlap other workspace mutations with an active workflow.",
    parameters: objectSchema({ name, parameters: parameterMap(primitive) }, ["name", "parameters"]),
  },
  {
    name: "workflow_status",
    label: "Inspect workflow",
    loadMode: "full",
    description:
      "Read durable workflow state owned by this conversation. Supply runId for one run, or omit it to list the conversation's runs. Each step includes its latest attempt, bounded typed result, total item counts and resultTruncated. Open the child transcript using childRunId for the full result. This never resumes or repeats work.",
    parameters: objectSchema({ runId }),
  },
  {
    name: "workflow_cancel",
    label: "Cancel workflow",
    loadMode: "full",
    description:
      "Persist cancellation for an owned workflow and stop its active children. Later steps cannot start. Cancellation cannot undo effects already dispatched.",
    parameters: objectSchema({ runId }, ["runId"]),
  },
  {
    name: "workflow_resume",
    label: "Resume workflow",
    loadMode: "full",
    description:
      "Explicitly resume an owned interrupted workflow and await completion. The host revalidates policy and workspace state before reusing journaled results. An interrupted fix or verification may have external effects. Inspect those effects before supplying reconciliation evidence for each affected step; the host requests explicit user approval before a retry. Reconciliation is evidence, not an exactly-once guarantee. Never invent evidence or rerun an uncertain effect blindly.",
    parameters: objectSchema({ runId, reconciliation }, ["runId"]),
  },
];
/**
 * Covers the tools of every mode, so a call to one that plan mode hides is still recognised as a
 * workflow tool.
 */
export const WORKFLOW_TOOL_NAMES: ReadonlySet<string> = new Set(WORKFLOW_HOST_TOOLS.map((tool) => tool.name));
/**
 * A new tool that changes something must be added here, because both the filter of offered tools
 * and the check at execution depend on this list.
 */
const MUTATING_WORKFLOW_TOOLS = ["workflow_save", "workflow_run", "workflow_resume"];

/** In plan mode there are only the tools that list, show and cancel workflows. */
export function workflowHostTools(mode: AgentMode): HostToolDefinition[] {
  // Callers get their own deep copy, so changing a returned definition cannot alter the table that
  // executeWorkflowTool reads.
  return structuredClone(
    WORKFLOW_HOST_TOOLS.filter((tool) => mode !== "plan" || !MUTATING_WORKFLOW_TOOLS.includes(tool.name)),
  );
}

export async function executeWorkflowTool(
  toolName: string,
  rawArgs: unknown,
  executor: WorkflowToolExecutor,
  mode: AgentMode,
  signal: AbortSignal,
): Promise<unknown> {
  // Throws the signal's own abort reason before anything is looked up or started.
  signal.throwIfAborted();
  const tool = WORKFLOW_HOST_TOOLS.find((known) => known.name === toolName);
  if (!tool) throw new Error("Unknown workflow tool.");
  const args = argumentsWith(rawArgs, Object.keys(asRecord(tool.parameters.properties) ?? {}), {
    notAnObject: "Invalid workflow tool arguments.",
    unknownKey: "Unknown workflow argument.",
  });
  // Hiding the tools is not enough, since a call can still name one that was not offered. The
  // check stands before the switch, so the executor is not reached.
  if (mode === "plan" && MUTATING_WORKFLOW_TOOLS.includes(toolName)) {
    throw new Error(
      t(
        "O modo de planejamento não pode salvar, executar ou retomar workflows.",
        "Plan mode cannot save, run or resume workflows.",
      ),
    );
  }
  switch (toolName) {
    case "workflow_save":
      return executor.save(args.definition);
    case "workflow_list":
      return executor.list();
    case "workflow_run":
      // The parameters must be present even for a workflow that declares none: an empty object
      // passes, a missing one throws.
      return executor.run(
        { name: requiredName(args, "name"), parameters: readParameters(args.parameters) },
        signal,
      );
    case "workflow_status":
      // Only a missing runId asks for the whole conversation. One that is present but invalid
      // throws instead of widening the answer to all runs.
      return executor.status(args.runId === undefined ? undefined : requiredText(args, "runId", MAX_RUN_ID));
    case "workflow_cancel":
      return executor.cancel(requiredText(args, "runId", MAX_RUN_ID));
    // Only workflow_resume is left at this point. A tool added to the table without a case of its
    // own would be treated as a resume.
    default: {
      const request = { runId: requiredText(args, "runId", MAX_RUN_ID) };
      if (args.reconciliation === undefined) return executor.resume(request, signal);
      return executor.resume({ ...request, reconciliation: readReconciliation(args.reconciliation) }, signal);
    }
  }
}

function readParameters(value: unknown): WorkflowParameters {
  const parameters = asRecord(value);
  const entries = Object.entries(parameters ?? {});
  // The total is limited separately because the single limits allow far more: 64 texts of 32,768
  // characters would take at least 2 MiB, against 512 KiB here.
  const bytes = Buffer.byteLength(JSON.stringify(parameters));
  if (!parameters || entries.length > MAX_PARAMETERS || bytes > MAX_PARAMETERS_BYTES) {
    throw new Error("Invalid workflow parameters.");
  }
  const named = new RegExp(PARAMETER_PATTERN);
  // Written as a type guard so that every() below narrows the entries to primitive values. It does
  // not compare them with the types that the workflow declares.
  const isValid = (entry: [string, unknown]): entry is [string, string | number | boolean] =>
    named.test(entry[0]) && !REFUSED_PARAMETERS.includes(entry[0]) && isPrimitive(entry[1]);
  // One bad entry refuses the whole call; nothing is silently dropped.
  if (!entries.every(isValid)) throw new Error("Invalid workflow parameter.");
  return Object.fromEntries(entries);
}

function isPrimitive(value: unknown): boolean {
  if (typeof value === "string") return value.length <= MAX_VALUE && !value.includes("\0");
  // Number.isFinite does not convert its argument, so null, objects and lists give false, just
  // like NaN and Infinity.
  return typeof value === "boolean" || Number.isFinite(value);
}

function readReconciliation(value: unknown): WorkflowReconciliation[] {
  // A value that is not a list becomes an empty one, which the length check below refuses with the
  // same error.
  const entries = asArray(value) ?? [];
  const invalid = () => new Error("Invalid workflow reconciliation.");
  if (entries.length === 0 || entries.length > MAX_STEPS) throw invalid();
  const seen = new Set<string>();
  return entries.map((value) => {
    const entry = asRecord(value);
    if (!entry || !hasOnlyKeys(entry, ["stepId", "evidence"])) throw invalid();
    const stepId = requiredName(entry, "stepId");
    const evidence = requiredText(entry, "evidence", MAX_EVIDENCE);
    // Two entries for one step would leave open which evidence counts. The throw ends the whole
    // map, so no partial list is returned.
    if (seen.has(stepId)) throw new Error("Duplicate workflow reconciliation step.");
    seen.add(stepId);
    return { stepId, evidence };
  });
}

function requiredName(args: JsonRecord, key: string): string {
  const text = requiredText(args, key, MAX_NAME);
  // Runs after requiredText, so the pattern only sees a text that has already passed the length
  // check.
  if (!new RegExp(NAME_PATTERN).test(text)) throw new Error(`Invalid workflow ${key}.`);
  return text;
}

function requiredText(args: JsonRecord, key: string, maximum: number): string {
  const text = filledText(args[key], maximum);
  // The NUL character is refused here as it is in parameter values, so names, run ids and evidence
  // follow the same rule.
  if (text === null || text.includes("\0")) throw new Error(`Invalid workflow ${key}.`);
  return text;
}
