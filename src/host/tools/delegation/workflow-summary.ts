/*
 * Shrinks stored workflow runs and step results to a size that suits an answer to the model. A run
 * is reduced step by step to its latest attempt, and that attempt's result goes through the same
 * function that is exported for single results. Lists are capped by number and the chosen texts by
 * their size in JSON, with counts and flags that show what was left out.
 */
import { boundedUtf8Size } from "../../../shared/text/utf8-size.ts";
import type { WorkflowStepResult } from "../../../shared/workflows/step-result.ts";
import type { WorkflowAttempt, WorkflowRun } from "../../../shared/workflows/workflow-run.ts";

const MAX_ITEMS = 10;
/**
 * The byte limits count the text as JSON, with its quotes and escapes, so 2000 leaves room for
 * 1998 plain ASCII characters.
 */
const ERROR_BYTES = 2000;
const SUMMARY_BYTES = 2000;
const NAME_BYTES = 300;
const DETAIL_BYTES = 500;

/** A run for the model: each step with its latest attempt, all texts shortened. */
export function workflowRunSummary(run: WorkflowRun) {
  return {
    id: run.id,
    name: run.definition.name,
    parentSessionId: run.parentSessionId,
    status: run.status,
    epoch: run.epoch,
    createdAt: run.createdAt,
    updatedAt: run.updatedAt,
    ...errorSummary(run.error),
    released: run.released,
    steps: run.steps.map(({ id, kind, status, attempts }) => {
      // A step that has not started has no attempts; it then reports attemptCount 0 and no
      // latestAttempt key.
      const latest = attempts.at(-1);
      return {
        id,
        kind,
        status,
        attemptCount: attempts.length,
        ...(latest ? { latestAttempt: attemptSummary(latest) } : {}),
      };
    }),
  };
}

export function workflowResultSummary(stored: WorkflowStepResult) {
  // Both helpers below set this flag as a side effect. The lists and texts must therefore be
  // shortened before the returned object reads it, or it would still say false.
  let resultTruncated = false;
  const cut = (value: string, limit: number) => {
    const text = summaryText(value, limit);
    resultTruncated ||= text !== value;
    return text;
  };
  const first = <Item>(items: readonly Item[]) => {
    resultTruncated ||= items.length > MAX_ITEMS;
    return items.slice(0, MAX_ITEMS);
  };
  const { kind } = stored;
  if (kind === "review") {
    const findings = first(stored.findings).map((finding) => ({
      ...finding,
      file: cut(finding.file, NAME_BYTES),
      message: cut(finding.message, DETAIL_BYTES),
    }));
    // Counts come from the stored list, not the shortened one: 12 findings give 10 entries, a
    // count of 12 and resultTruncated true.
    const resultCounts = { findings: stored.findings.length };
    return { result: { kind, findings }, resultCounts, resultTruncated };
  }
  if (kind === "fix") {
    const summary = cut(stored.summary, SUMMARY_BYTES);
    const files = first(stored.files).map((file) => cut(file, NAME_BYTES));
    return {
      result: { kind, summary, files },
      resultCounts: { files: stored.files.length },
      resultTruncated,
    };
  }
  // Failed checks go first so that the cap drops passed ones before them. With 12 checks of which
  // the last 2 failed, the answer holds those 2 and the first 8 that passed.
  const failed = stored.checks.filter((check) => !check.passed);
  const passed = stored.checks.filter((check) => check.passed);
  const checks = first([...failed, ...passed]).map((check) => ({
    ...check,
    name: cut(check.name, NAME_BYTES),
    details: cut(check.details, DETAIL_BYTES),
  }));
  const resultCounts = { checks: stored.checks.length, failedChecks: failed.length };
  return { result: { kind, passed: stored.passed, checks }, resultCounts, resultTruncated };
}

/** The longest beginning that takes at most `limit` bytes as a JSON string. */
function summaryText(value: string, limit: number): string {
  if (boundedUtf8Size(JSON.stringify(value), limit) !== null) return value;
  // Starts at 2 for the surrounding quotes, which are subtracted again for each character below.
  // With a limit of 6, an "a", a line break and an "é" bring the size to 3, 5 and 7, so the "é" is
  // dropped.
  let size = 2;
  let end = 0;
  // Iterating by code point keeps surrogate pairs whole; end still advances in UTF-16 units, as
  // slice needs.
  for (const character of value) {
    size += Buffer.byteLength(JSON.stringify(character)) - 2;
    if (size > limit) break;
    end += character.length;
  }
  return value.slice(0, end);
}

function attemptSummary(attempt: WorkflowAttempt) {
  const { number, status, startedAt, finishedAt, childRunId, error, result } = attempt;
  return {
    number,
    status,
    startedAt,
    ...(finishedAt === undefined ? {} : { finishedAt }),
    ...(childRunId === undefined ? {} : { childRunId }),
    ...errorSummary(error),
    ...(result ? workflowResultSummary(result) : {}),
  };
}

function errorSummary(stored: string | undefined) {
  if (stored === undefined) return {};
  const error = summaryText(stored, ERROR_BYTES);
  return { error, errorTruncated: error !== stored };
}
