/*
 * Checks workflow definitions and prepares the assignments of their steps. Validation goes from
 * the outer members to the parameters and then to the steps, because the placeholders in a step
 * are looked up among the parameters. Later, resolveWorkflowParameters merges given values with
 * defaults, and renderWorkflowAssignment puts the merged values into an assignment. It expects
 * resolved values, since it applies no defaults itself.
 */
import { MAX_SUBAGENT_NAME_LENGTH, validSubagentInvocationName } from "../prompts/subagent-names.ts";
import type { JsonRecord } from "../text/json-values.ts";
import { WORKFLOW_STEP_KINDS, type WorkflowStepKind } from "./step-result.ts";
import {
  boundedJson,
  check,
  choice,
  integer,
  isForbiddenKey,
  list,
  name,
  optional,
  record,
  shape,
  text,
} from "./value-rules.ts";

const MAX_DEFINITION_BYTES = 524_288;
const MAX_PARAMETERS = 64;
const MIN_STEPS = 3;
export const MAX_WORKFLOW_STEPS = 16;
export const MAX_VALUE = 32_768;
/**
 * Placeholders can make an assignment grow: four copies of the longest string value fill this
 * limit exactly, and a fifth breaks it.
 */
const MAX_RENDERED = 131_072;
const PARAMETER = /^[A-Za-z][A-Za-z0-9_]{0,63}$/;
/**
 * The key can't contain braces, so in "{{{what}}}" the match is the inner "{{what}}" and one brace
 * stays on each side. matchAll throws without the global flag.
 */
const PLACEHOLDER = /\{\{([^{}]*)\}\}/g;

type WorkflowValue = string | number | boolean;
export type WorkflowParameters = Record<string, WorkflowValue>;

interface WorkflowParameter {
  type: "string" | "number" | "boolean";
  /** Without a default, each run needs a value. */
  default?: WorkflowValue;
}

export interface WorkflowStep {
  id: string;
  kind: WorkflowStepKind;
  /** The subagent that carries it out. */
  agent: string;
  /** "{{parameter}}" is replaced by the parameter's value. */
  assignment: string;
}

/** A workflow's definition: parallel reviews, then one fix, then one verification. */
export interface WorkflowDefinition {
  schemaVersion: 1;
  name: string;
  description: string;
  parameters: Record<string, WorkflowParameter>;
  steps: WorkflowStep[];
  /** How many reviews run at once. */
  maxParallel: number;
}

/** A checked copy of the value; throws when it is no valid definition. */
export function validateWorkflowDefinition(value: unknown): WorkflowDefinition {
  boundedJson(value, MAX_DEFINITION_BYTES);
  const members = ["schemaVersion", "name", "description", "parameters", "steps", "maxParallel"];
  const definition = shape(value, members, [], "definition");
  check(definition.schemaVersion === 1, "schemaVersion");
  name(definition.name, "name");
  text(definition.description, 4096, "description", { blank: true });
  integer(definition.maxParallel, 1, 4, "maxParallel");
  const parameters = record(definition.parameters, "parameters");
  checkParameters(parameters);
  const steps = list(definition.steps, MAX_WORKFLOW_STEPS, "steps");
  check(steps.length >= MIN_STEPS, "steps");
  checkSteps(steps, parameters);
  return structuredClone(value) as WorkflowDefinition;
}

/** The values of all declared parameters; throws for missing and unknown ones. */
export function resolveWorkflowParameters(
  definition: WorkflowDefinition,
  values: unknown,
): WorkflowParameters {
  const given = record(values, "parameter values");
  const declared = Object.entries(definition.parameters);
  const isDeclared = (key: string) => Object.hasOwn(definition.parameters, key);
  check(Object.keys(given).every(isDeclared), "unknown parameter");
  const resolved = Object.fromEntries(
    declared.map(([key, parameter]) => {
      // A member that is present wins even if its value is undefined, which then fails the type
      // check instead of taking the default. A missing value without a default fails the same way.
      const value = Object.hasOwn(given, key) ? given[key] : parameter.default;
      return [key, primitive(value, parameter.type, `parameter ${key}`)];
    }),
  );
  // Each value is within its own limit, but 64 strings of 32,768 characters would make about two
  // million.
  boundedJson(resolved, MAX_DEFINITION_BYTES);
  return resolved;
}

/** The assignment with the parameters' values. Placeholders inside a value are not replaced. */
export function renderWorkflowAssignment(assignment: string, parameters: WorkflowParameters): string {
  // The replacement is a function because a replacement string would give sequences such as "$&"
  // in a value a special meaning.
  const rendered = assignment.replace(PLACEHOLDER, (_placeholder, key: string) => {
    check(PARAMETER.test(key) && Object.hasOwn(parameters, key), "assignment parameter");
    return String(parameters[key]);
  });
  // Blank text is refused here as well: "{{what}}" with an empty value passes the definition's
  // check but throws now.
  return text(rendered, MAX_RENDERED, "rendered assignment");
}

/** The name of a subagent, possibly one from a plugin. */
export function agentName(value: unknown, label: string): string {
  const found = text(value, MAX_SUBAGENT_NAME_LENGTH, label);
  check(validSubagentInvocationName(found) && !isForbiddenKey(found), label);
  return found;
}

function checkParameters(parameters: JsonRecord): void {
  const entries = Object.entries(parameters);
  check(entries.length <= MAX_PARAMETERS, "parameters");
  for (const [key, value] of entries) {
    check(PARAMETER.test(key), "parameter name");
    const parameter = shape(value, ["type"], ["default"], "parameter");
    const type = choice(parameter.type, ["string", "number", "boolean"], "parameter type");
    optional(parameter, "default", (wanted) => primitive(wanted, type, "parameter default"));
  }
}

function checkSteps(steps: readonly unknown[], parameters: JsonRecord): void {
  const ids = new Set<string>();
  for (const [index, value] of steps.entries()) {
    const step = shape(value, ["id", "kind", "agent", "assignment"], [], "step");
    const id = name(step.id, "step id");
    agentName(step.agent, "agent");
    const assignment = text(step.assignment, MAX_VALUE, "assignment");
    // A run stores its agents under the step ids, so two steps with one id would share an entry.
    check(!ids.has(id), "duplicate step id");
    ids.add(id);
    check(step.kind === kindAt(index, steps.length), "step order");
    checkPlaceholders(assignment, parameters);
  }
}

/**
 * Counts from the end: with five steps, indexes 0 to 2 give 0 (review), 3 gives 1 (fix) and 4
 * gives 2 (verify).
 */
const kindAt = (index: number, count: number) => WORKFLOW_STEP_KINDS[Math.max(0, index + 3 - count)];

function checkPlaceholders(assignment: string, parameters: JsonRecord): void {
  const isKnown = (key: string) => PARAMETER.test(key) && Object.hasOwn(parameters, key);
  for (const [, key = ""] of assignment.matchAll(PLACEHOLDER)) check(isKnown(key), "assignment parameter");
  // Double braces that remain after the placeholders are removed belong to a malformed one.
  // "{{{what}}}" leaves "{}" and passes, while "a }} b" is refused.
  check(!/\{\{|\}\}/.test(assignment.replace(PLACEHOLDER, "")), "assignment parameter");
}

function primitive(value: unknown, type: WorkflowParameter["type"], label: string): WorkflowValue {
  if (type === "string") return text(value, MAX_VALUE, label, { blank: true });
  // typeof would also accept NaN and the infinities, which JSON turns into null.
  check(type === "number" ? Number.isFinite(value) : typeof value === "boolean", label);
  return value as WorkflowValue;
}
