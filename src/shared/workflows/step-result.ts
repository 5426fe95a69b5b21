/*
 * Turns an unknown value into a typed step result, or throws at the first broken rule. The size is
 * checked first, then the kind, which picks the one checker for the remaining members. The
 * checkers return nothing; the caller gets a clone made after they pass, so later changes to the
 * input don't reach it.
 */
import { boundedJson, check, choice, integer, list, record, shape, text } from "./value-rules.ts";

const MAX_RESULT_BYTES = 262_144;

/**
 * The order counts: a definition's steps get their kinds by position in this array, so reordering
 * it changes which definitions are valid.
 */
export const WORKFLOW_STEP_KINDS = ["review", "fix", "verify"] as const;
export type WorkflowStepKind = (typeof WORKFLOW_STEP_KINDS)[number];

interface WorkflowFinding {
  file: string;
  line: number;
  message: string;
  severity: "info" | "warning" | "error";
}

interface WorkflowCheck {
  name: string;
  passed: boolean;
  details: string;
}

/** The structured answer of a step's agent. */
export type WorkflowStepResult =
  | { kind: "review"; findings: WorkflowFinding[] }
  | { kind: "fix"; summary: string; files: string[] }
  /** True when all checks passed. */
  | { kind: "verify"; passed: boolean; checks: WorkflowCheck[] };

/** A checked copy of the value, of the expected kind if one is given; throws when it is invalid. */
export function validateWorkflowStepResult(
  value: unknown,
  expectedKind?: WorkflowStepKind,
): WorkflowStepResult {
  boundedJson(value, MAX_RESULT_BYTES);
  const kind = choice(record(value, "result").kind, WORKFLOW_STEP_KINDS, "result kind");
  check(expectedKind === undefined || kind === expectedKind, "result kind");
  if (kind === "review") checkReview(value);
  else if (kind === "fix") checkFix(value);
  else checkVerification(value);
  return structuredClone(value) as WorkflowStepResult;
}

function checkReview(value: unknown): void {
  const { findings } = shape(value, ["kind", "findings"], [], "review result");
  for (const entry of list(findings, 256, "findings")) {
    const finding = shape(entry, ["file", "line", "message", "severity"], [], "finding");
    text(finding.file, 4096, "finding file");
    integer(finding.line, 1, Number.MAX_SAFE_INTEGER, "finding line");
    text(finding.message, 8192, "finding message");
    choice(finding.severity, ["info", "warning", "error"], "finding severity");
  }
}

function checkFix(value: unknown): void {
  const { summary, files } = shape(value, ["kind", "summary", "files"], [], "fix result");
  text(summary, 16_384, "fix summary");
  for (const file of list(files, 1024, "fix files")) text(file, 4096, "fix file");
}

function checkVerification(value: unknown): void {
  const { passed, checks } = shape(value, ["kind", "passed", "checks"], [], "verify result");
  check(typeof passed === "boolean", "verify passed");
  const entries = list(checks, 256, "checks");
  // Without this, an empty list would leave allPassed true, and a verdict resting on no check at
  // all would be accepted.
  check(entries.length > 0, "checks");
  let allPassed = true;
  for (const entry of entries) {
    const one = shape(entry, ["name", "passed", "details"], [], "check");
    text(one.name, 1024, "check name");
    text(one.details, 8192, "check details", { blank: true });
    check(typeof one.passed === "boolean", "check passed");
    allPassed &&= one.passed;
  }
  // The agent's verdict must agree with its entries in both directions: true with one failed check
  // is refused, and so is false when each check passed.
  check(passed === allPassed, "verify check agreement");
}
