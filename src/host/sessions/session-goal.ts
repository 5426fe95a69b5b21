/*
 * Turns an unknown value into a checked session goal, or into undefined. The parsers are nested:
 * the goal's calls the verification's, which calls the run's, and a failure inside makes the whole
 * goal undefined instead of dropping the bad part. Results are built anew from the checked fields,
 * so they share no objects with the input and can be compared by value.
 */
import { isDeepStrictEqual } from "node:util";
import { asRecord, type JsonRecord } from "../../shared/text/json-values.ts";
import { parseSessionText, type SessionTextPolicy } from "../../shared/text/session-text.ts";

/** One run of a goal's verification command. */
export interface SessionGoalRun {
  outcome: "passed" | "failed";
  ranAt: number;
  durationMs: number;
  exitCode?: number;
}

interface SessionGoalVerification {
  command: string;
  lastRun?: SessionGoalRun;
}

/** The goal of a whole session. */
export interface SessionGoal {
  version: 1;
  objective: string;
  status: "active" | "paused";
  verification?: SessionGoalVerification;
}

const SESSION_GOAL_VERSION = 1;
const MAX_SESSION_GOAL_CODE_POINTS = 4000;
const MAX_SESSION_GOAL_COMMAND_CODE_POINTS = 500;

/**
 * An objective may have several lines, whose breaks are made uniform; a command must fit on one
 * line.
 */
const GOAL_TEXT_POLICY: SessionTextPolicy = {
  maxCodePoints: MAX_SESSION_GOAL_CODE_POINTS,
  lineBreaks: "normalize",
};
const GOAL_COMMAND_TEXT_POLICY: SessionTextPolicy = {
  maxCodePoints: MAX_SESSION_GOAL_COMMAND_CODE_POINTS,
  lineBreaks: "forbid",
};

/** A checked copy of the value, or undefined when any part of it is invalid. */
export function parseSessionGoal(value: unknown): SessionGoal | undefined {
  const record = recordWithKeys(value, ["objective", "status", "version"], ["verification"]);
  // Also catches a value that `recordWithKeys` refused, because the version is then undefined.
  if (record?.version !== SESSION_GOAL_VERSION) return undefined;
  const { status } = record;
  if (status !== "active" && status !== "paused") return undefined;
  const objective = parseSessionGoalObjective(record.objective);
  if (objective === undefined) return undefined;
  // The key is left out rather than set to undefined, since `sameGoal` would tell the two apart.
  if (record.verification === undefined) return { version: SESSION_GOAL_VERSION, objective, status };
  const verification = parseSessionGoalVerification(record.verification);
  return verification && { version: SESSION_GOAL_VERSION, objective, status, verification };
}

function parseSessionGoalVerification(value: unknown): SessionGoalVerification | undefined {
  const record = recordWithKeys(value, ["command"], ["lastRun"]);
  const command = parseSessionGoalCommand(record?.command);
  if (!record || command === undefined) return undefined;
  if (record.lastRun === undefined) return { command };
  const lastRun = parseSessionGoalRun(record.lastRun);
  // An invalid run gives undefined here, not a verification without its run.
  return lastRun && { command, lastRun };
}

function parseSessionGoalRun(value: unknown): SessionGoalRun | undefined {
  const record = recordWithKeys(value, ["durationMs", "outcome", "ranAt"], ["exitCode"]);
  if (!record) return undefined;
  const { outcome, ranAt, durationMs, exitCode } = record;
  if (outcome !== "passed" && outcome !== "failed") return undefined;
  // Refuses fractions, negative numbers and integers too large to be exact: 2 ** 53 is one too
  // many.
  if (!isIntegerIn(ranAt, 0, Number.MAX_SAFE_INTEGER)) return undefined;
  if (!isIntegerIn(durationMs, 0, Number.MAX_SAFE_INTEGER)) return undefined;
  if (exitCode === undefined) return { outcome, ranAt, durationMs };
  // The range is that of a signed 32-bit integer, -2147483648 to 2147483647, so negative exit
  // codes pass.
  return isIntegerIn(exitCode, -(2 ** 31), 2 ** 31 - 1)
    ? { outcome, ranAt, durationMs, exitCode }
    : undefined;
}

function parseSessionGoalObjective(value: unknown): string | undefined {
  return parseSessionText(value, GOAL_TEXT_POLICY);
}

function parseSessionGoalCommand(value: unknown): string | undefined {
  // Trimming comes after the length check, so outer spaces count towards the 500 code points.
  return parseSessionText(value, GOAL_COMMAND_TEXT_POLICY)?.trim();
}

/**
 * Compares by content, whatever the order of the keys; a key holding undefined differs from a
 * missing one.
 */
export function sameGoal(left: SessionGoal, right: SessionGoal): boolean {
  return isDeepStrictEqual(left, right);
}

/** The value, if it is a record with all required keys and no unknown ones. */
function recordWithKeys(value: unknown, required: string[], optional: string[]): JsonRecord | undefined {
  const record = asRecord(value);
  if (!record || !required.every((key) => Object.hasOwn(record, key))) return undefined;
  // Optional keys may be missing, but a key outside both lists spoils the record even if it holds
  // undefined.
  const known = [...required, ...optional];
  return Object.keys(record).every((key) => known.includes(key)) ? record : undefined;
}

const isIntegerIn = (value: unknown, least: number, most: number): value is number =>
  Number.isInteger(value) && (value as number) >= least && (value as number) <= most;
