/*
 * Tests the checks of definitions and step results, and how parameter values get into an
 * assignment. The tables change one thing in a valid definition, or give a faulty result, and name
 * the label that the error must contain. As the first broken rule is reported, each case also
 * fixes which check answers for it.
 */
import { expect, test } from "vitest";
import { validateWorkflowStepResult } from "./step-result.ts";
import {
  renderWorkflowAssignment,
  resolveWorkflowParameters,
  validateWorkflowDefinition,
} from "./workflow-definition.ts";

/**
 * The kind serves as the id too, so the three default steps have different ids.
 */
const step = (kind: string, more: object = {}) => ({ id: kind, kind, agent: "a", assignment: "x", ...more });
const steps = [step("review"), step("fix"), step("verify")];
/**
 * One parameter needs a value and the other has a default, which the rendering test relies on.
 */
const sound = {
  ...{ schemaVersion: 1, name: "n", description: "", maxParallel: 1, steps },
  parameters: { what: { type: "string" }, count: { type: "number", default: 2 } },
};

test.each<[object, string | undefined]>([
  [{}, undefined],
  [{ steps: [step("review", { assignment: "{{{what}}}" }), ...steps.slice(1)] }, undefined],
  [{ steps: steps.slice(1) }, "steps"],
  [{ steps: [step("review"), step("verify"), step("fix")] }, "step order"],
  [{ steps: [step("review", { id: "fix" }), ...steps.slice(1)] }, "duplicate step id"],
  [{ steps: [step("review", { assignment: "{{ what }}" }), ...steps.slice(1)] }, "assignment parameter"],
  [{ steps: [step("review", { assignment: "a }} b" }), ...steps.slice(1)] }, "assignment parameter"],
  [{ name: "constructor" }, "name"],
  [{ maxParallel: 5 }, "maxParallel"],
  [{ further: 1 }, "definition"],
  [{ parameters: { what: { type: "string", default: 1 } } }, "parameter default"],
])("a definition is checked whole (%#)", (change, fault) => {
  // The change replaces whole top-level members; nested ones aren't merged.
  const read = () => validateWorkflowDefinition({ ...sound, ...change });
  if (fault) expect(read).toThrow(`Invalid workflow ${fault}.`);
  else expect(read()).toEqual({ ...sound, ...change });
});

test("values are put in as they are, and never looked at again", () => {
  const definition = validateWorkflowDefinition(sound);
  // The value holds both a placeholder and a replacement pattern, and both must come out
  // unchanged. The 2 comes from the default.
  const values = resolveWorkflowParameters(definition, { what: "{{count}} $&" });
  expect(renderWorkflowAssignment("{{what}} × {{count}}", values)).toBe("{{count}} $& × 2");
  expect(() => resolveWorkflowParameters(definition, {})).toThrow("Invalid workflow parameter what.");
  expect(() => resolveWorkflowParameters(definition, { what: "", more: 1 })).toThrow("unknown parameter");
});

// The last case has no JSON form, so it already fails at the size check, before its kind is read.
test.each<[unknown, string]>([
  [{ kind: "review", findings: [{ file: "a", line: 0, message: "m", severity: "info" }] }, "finding line"],
  [{ kind: "fix", summary: " ", files: [] }, "fix summary"],
  [{ kind: "verify", passed: true, checks: [] }, "checks"],
  [
    { kind: "verify", passed: true, checks: [{ name: "n", passed: false, details: "" }] },
    "verify check agreement",
  ],
  [undefined, "record size"],
])("a step's answer must say what it claims (%#)", (result, fault) => {
  expect(() => validateWorkflowStepResult(result)).toThrow(`Invalid workflow ${fault}.`);
});
