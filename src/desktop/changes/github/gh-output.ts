/*
 * Turns the printed output of GitHub's client into the shared types for repositories, pull
 * requests, checks and comments, and shortens failed logs. JSON goes through tolerant readers:
 * entries of the wrong shape are left out or counted as unknown rather than thrown. Both formats
 * of checks end in `countChecks`, which needs the words of `BUCKETS`; the server's own format is
 * first translated by `CONCLUSIONS`. The limits keep the newest or last part of logs and comments.
 */
import type {
  CheckSummary,
  FailedCheck,
  PullRequestSummary,
  ReviewComment,
} from "../../../shared/git/pull-request.ts";
import { cutText, oneLine } from "../../../shared/text/cut-text.ts";
import {
  asArray,
  asRecord,
  asString,
  type JsonRecord,
  parseJson,
  str,
} from "../../../shared/text/json-values.ts";

const FAILED_CHECK_LIMIT = 10;
const REVIEW_COMMENT_LIMIT = 40;
const LOG_LINES_PER_RUN = 120;
/** Tools also print packed code and pictures, each in a single line that would fill the agent's memory. */
const LONGEST_LOG_LINE = 2000;

interface RepositoryIdentity {
  owner: string;
  repository: string;
  defaultBranch?: string;
  url?: string;
}

export function readRepositoryIdentity(output: string): RepositoryIdentity | undefined {
  const view = asRecord(parseJson(output));
  // Only the first slash separates: "org/proj" gives "org" and "proj", while "a/b/c" would give
  // the repository "b/c". Without a match both names stay undefined and the next line gives up.
  const [, owner, repository] = /^([^/]+)\/([\s\S]+)$/.exec(asString(view?.nameWithOwner) ?? "") ?? [];
  if (!view || !owner || !repository || repository.endsWith("/")) return undefined;
  const defaultBranch = asString(asRecord(view.defaultBranchRef)?.name);
  const url = asString(view.url);
  return { owner, repository, ...(defaultBranch && { defaultBranch }), ...(url && { url }) };
}

/**
 * Output that is no list gives an empty list, so a caller must check beforehand whether the
 * command succeeded.
 */
export function readPullRequests(output: string): PullRequestSummary[] {
  return (readList(output) ?? []).flatMap((entry): PullRequestSummary[] => {
    const { number } = entry;
    if (!isPositiveInteger(number)) return [];
    return [
      {
        number,
        draft: entry.isDraft === true,
        ...texts({
          url: entry.url,
          state: entry.state,
          headBranch: entry.headRefName,
          baseBranch: entry.baseRefName,
          updatedAt: entry.updatedAt,
          headOwner: asRecord(entry.headRepositoryOwner)?.login,
          headRepository: asRecord(entry.headRepository)?.name,
        }),
      },
    ];
  });
}

/**
 * The keys are lower-case words from both formats of checks, so a word has to be lowered before it
 * is looked up.
 */
const BUCKETS = new Map<string, "passed" | "failed" | "pending" | "skipped" | "canceled">([
  ["pass", "passed"],
  ["success", "passed"],
  ["fail", "failed"],
  ["failure", "failed"],
  ["timed_out", "failed"],
  ["action_required", "failed"],
  ["pending", "pending"],
  ["queued", "pending"],
  ["in_progress", "pending"],
  ["skipping", "skipped"],
  ["skipped", "skipped"],
  ["cancel", "canceled"],
  ["cancelled", "canceled"],
  ["canceled", "canceled"],
]);

export const readChecks = (output: string) => countChecks(readList(output) ?? []);

/** The server's states that the newer client reports under other names. */
const CONCLUSIONS = new Map([
  ["neutral", "skipped"],
  ["error", "failure"],
  ["startup_failure", "failure"],
  ["stale", "pending"],
]);

/** Parses the checks in the server's own format: runs of workflows, and results from other services. */
export function readCheckRollup(output: string): CheckSummary | undefined {
  // An entry that is no record still counts, as a nameless pending check.
  const found = asArray(asRecord(parseJson(output))?.statusCheckRollup) ?? [];
  // If a run was repeated, only its last result counts.
  const latest = new Map<string, JsonRecord>();
  for (const entry of found) {
    const check = asRecord(entry) ?? {};
    const name = str(check.name) || str(check.context);
    // Two workflows can each have a check called "tests". The pair written as JSON keeps them
    // apart, with no separator that a name could contain.
    const key = JSON.stringify([check.workflowName, name]);
    const before = latest.get(key);
    // The times are compared as text, which works for ISO times of one format. With equal times
    // the later entry in the list replaces the earlier one.
    if (before && str(before.startedAt) > str(check.startedAt)) continue;
    // A run that has not finished has an empty conclusion and no state, so it becomes "pending". A
    // result from another service has only a state.
    const state = (str(check.conclusion) || str(check.state) || "pending").toLowerCase();
    const link = str(check.detailsUrl) || str(check.targetUrl);
    latest.set(key, { name, link, state: CONCLUSIONS.get(state) ?? state, startedAt: check.startedAt });
  }
  return countChecks([...latest.values()]);
}

/**
 * `total` also includes checks whose word is unknown, so the five counts can add up to less. No
 * checks at all gives undefined, not zeros.
 */
function countChecks(checks: readonly JsonRecord[]): CheckSummary | undefined {
  if (checks.length === 0) return undefined;
  const counts = { passed: 0, failed: 0, pending: 0, skipped: 0, canceled: 0 };
  const failures: FailedCheck[] = [];
  for (const { bucket, state, name, link } of checks) {
    const counter = BUCKETS.get((asString(bucket) ?? asString(state) ?? "").toLowerCase());
    if (!counter) continue;
    counts[counter] += 1;
    // Counting goes on when the list is full: eleven failures give `failed: 11` and ten entries in
    // `failures`.
    if (counter !== "failed" || failures.length === FAILED_CHECK_LIMIT) continue;
    const runId = readRunId(asString(link) ?? "");
    failures.push({ name: oneLine(asString(name) ?? ""), ...(runId && { runId }) });
  }
  return { ...counts, total: checks.length, failures };
}

/** The id of the workflow run to which a check's link leads. */
function readRunId(link: string): number | undefined {
  // Without a match this is NaN, which the next line rejects like an id too large to be exact.
  const id = Number(/\/actions\/runs\/(\d+)/.exec(link)?.[1]);
  return isPositiveInteger(id) ? id : undefined;
}

/** From a list with the newest first: the newest comments that are no replies, oldest first. */
export function readReviewComments(output: string): ReviewComment[] | undefined {
  // The cut comes before the reversal, because the newest stand first: ids 45 to 1 are cut to 45
  // to 6 and returned as 6 to 45. Output that is no list gives undefined, which differs from
  // having no comments.
  return readList(output)
    ?.flatMap((entry): ReviewComment[] => {
      const { id, line } = entry;
      const body = asString(entry.body);
      // Both a missing and a null `in_reply_to_id` mean that the comment starts a thread.
      if (!Number.isInteger(id) || !body || (entry.in_reply_to_id ?? null) !== null) return [];
      return [
        {
          id: id as number,
          author: asString(asRecord(entry.user)?.login) ?? "",
          body,
          ...texts({ path: entry.path, createdAt: entry.created_at }),
          ...(Number.isInteger(line) && { line: line as number }),
        },
      ];
    })
    .slice(0, REVIEW_COMMENT_LIMIT)
    .reverse();
}

/**
 * The last link that ends right after its number wins; "/pull/3/files" does not count.
 */
export function readCreatedPullRequestUrl(output: string): string | undefined {
  return output.match(/https:\/\/\S*\/pull\/\d+(?!\S)/g)?.at(-1);
}

/**
 * Blank lines go first, so they neither use up the limit nor count as omitted. 130 lines with text
 * become a note about 10 omitted lines and the last 120. The limit must be at least 1, since
 * `slice(-0)` keeps everything.
 */
export function trimFailedLog(log: string, limit = LOG_LINES_PER_RUN): string {
  const lines = log.split("\n").filter((line) => line.trim() !== "");
  const omitted = lines.length - limit;
  const kept = lines
    .slice(-limit)
    .map((line) => (line.length > LONGEST_LOG_LINE ? `${cutText(line, LONGEST_LOG_LINE)}…` : line));
  return [...(omitted > 0 ? [`… ${omitted} earlier lines omitted`] : []), ...kept].join("\n");
}

/**
 * A type guard for values from outside: the text "7", 0 and fractions all fail.
 */
export const isPositiveInteger = (value: unknown): value is number =>
  Number.isSafeInteger(value) && (value as number) > 0;

function readList(output: string): JsonRecord[] | undefined {
  // An entry that is no record becomes an empty list, which `flat` removes.
  return asArray(parseJson(output))?.flatMap((entry): JsonRecord[] => [asRecord(entry) ?? []].flat());
}

/** The values that are texts with content. */
function texts<Name extends string>(values: Record<Name, unknown>): { [N in Name]?: string } {
  // Other values leave no key behind, so spreading the result adds no undefined fields.
  const entries = Object.entries(values).filter(([, value]) => asString(value) !== null);
  return Object.fromEntries(entries) as { [N in Name]?: string };
}
