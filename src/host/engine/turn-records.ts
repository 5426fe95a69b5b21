import { normalizePermissionMode } from "../../shared/settings/permission-modes.ts";
import type { PermissionMode } from "../../shared/settings/settings.ts";
import { asArray, asRecord, asString, type JsonRecord } from "../../shared/text/json-values.ts";
import { boundedUtf8Size } from "../../shared/text/utf8-size.ts";
import type { AgentMode } from "../../shared/timeline/timeline-item.ts";
import type { SessionRegistryEntry } from "../sessions/registry-entry.ts";
import { SESSION_FILE_KEY } from "../sessions/transcripts/transcript-cleanup.ts";
import { MAX_TIMELINE_BYTES, MAX_TIMELINE_RECORDS } from "./limits.ts";

// What a session's registry entry keeps of its turns, in `raw`. A turn's index counts every user message of the
// harness's history, hidden ones too.

export { SESSION_FILE_KEY };
export const MODE_KEY = "ompMode";
export const PERMISSION_MODE_KEY = "permissionMode";
const TURN_MODES_KEY = "ompTurnModes";
const TURN_DISPLAY_PROMPTS_KEY = "ompTurnDisplayPrompts";
const TURN_CHECKPOINTS_KEY = "vorqTurnCheckpoints";

const COMMIT = /^[0-9a-f]{7,64}$/;
const CANONICAL_INDEX = /^(?:0|[1-9]\d*)$/;

/** What a turn changed in the working tree. */
export interface TurnCheckpoint {
  commit?: string;
  endCommit?: string;
  /** As the tools reported them; they stand in for a missing `endCommit`. */
  paths: string[];
}

/** What the timeline shows as the message of a turn; null or "" hides it. */
export type DisplayRecord = string | null;

type Raw = Readonly<JsonRecord> | undefined;

export function turnModesFromRaw(raw: Raw): Map<number, AgentMode> {
  const modes = new Map<number, AgentMode>();
  for (const [index, mode] of turnMembers(raw, TURN_MODES_KEY)) {
    if (modes.size >= MAX_TIMELINE_RECORDS) break;
    if (mode === "plan" || mode === "build") modes.set(index, mode);
  }
  return modes;
}

export function turnDisplayPromptsFromRaw(raw: Raw): Map<number, DisplayRecord> {
  const prompts = new Map<number, DisplayRecord>();
  let budget = MAX_TIMELINE_BYTES;
  for (const [index, text] of turnMembers(raw, TURN_DISPLAY_PROMPTS_KEY)) {
    if (prompts.size >= MAX_TIMELINE_RECORDS) break;
    if (text !== null && typeof text !== "string") continue;
    const size = text === null ? 0 : boundedUtf8Size(text, budget);
    if (size === null) continue;
    budget -= size;
    prompts.set(index, text);
  }
  return prompts;
}

export function turnCheckpointsFromRaw(raw: Raw): Map<number, TurnCheckpoint> {
  const checkpoints = new Map<number, TurnCheckpoint>();
  let budget = MAX_TIMELINE_BYTES;
  for (const [index, stored] of turnMembers(raw, TURN_CHECKPOINTS_KEY)) {
    if (checkpoints.size >= MAX_TIMELINE_RECORDS) break;
    const record = asRecord(stored) ?? {};
    const paths: string[] = [];
    for (const element of asArray(record.paths) ?? []) {
      const path = asString(element);
      const size = path === null ? null : boundedUtf8Size(path, budget);
      if (path === null || size === null) continue;
      budget -= size;
      paths.push(path);
    }
    const commit = commitOf(record.commit);
    const endCommit = commitOf(record.endCommit);
    if (commit === undefined && paths.length === 0) continue;
    checkpoints.set(index, { ...(commit && { commit }), ...(endCommit && { endCommit }), paths });
  }
  return checkpoints;
}

/** The raw record with the turn's mode and, when one is given, its display record. */
export function rawWithTurnMode(
  raw: Raw,
  turnIndex: number,
  mode: AgentMode,
  display?: DisplayRecord,
): JsonRecord {
  const modes = turnModesFromRaw(raw);
  if (modes.has(turnIndex) || modes.size < MAX_TIMELINE_RECORDS) modes.set(turnIndex, mode);
  const prompts = turnDisplayPromptsFromRaw(raw);
  if (display !== undefined) {
    if (!prompts.has(turnIndex) && prompts.size >= MAX_TIMELINE_RECORDS) {
      throw new Error("Too many durable prompt display records.");
    }
    prompts.set(turnIndex, display);
  }
  return {
    ...raw,
    [TURN_MODES_KEY]: Object.fromEntries(modes),
    ...(prompts.size > 0 && { [TURN_DISPLAY_PROMPTS_KEY]: Object.fromEntries(prompts) }),
  };
}

export function rawWithCheckpoint(raw: Raw, turnIndex: number, checkpoint: TurnCheckpoint): JsonRecord {
  const checkpoints = turnCheckpointsFromRaw(raw);
  if (!checkpoints.has(turnIndex) && checkpoints.size >= MAX_TIMELINE_RECORDS) return { ...raw };
  checkpoints.set(turnIndex, checkpoint);
  return { ...raw, [TURN_CHECKPOINTS_KEY]: Object.fromEntries(checkpoints) };
}

/** The raw record without what it knows of the turn and of all later ones. */
export function rawBeforeTurn(raw: Raw, turnIndex: number): JsonRecord {
  const before = (records: Map<number, unknown>) =>
    Object.fromEntries([...records].filter(([index]) => index < turnIndex));
  return {
    ...raw,
    [TURN_MODES_KEY]: before(turnModesFromRaw(raw)),
    [TURN_DISPLAY_PROMPTS_KEY]: before(turnDisplayPromptsFromRaw(raw)),
    [TURN_CHECKPOINTS_KEY]: before(turnCheckpointsFromRaw(raw)),
  };
}

/** The raw record without any record of its turns: what a full registry gives up first. */
export function withoutTurnRecords(raw: Readonly<JsonRecord>): JsonRecord {
  const {
    [TURN_MODES_KEY]: _modes,
    [TURN_DISPLAY_PROMPTS_KEY]: _prompts,
    [TURN_CHECKPOINTS_KEY]: _checkpoints,
    ...rest
  } = raw;
  return rest;
}

/**
 * Pages number the messages they show, the harness numbers all of them: the index, in the harness's history, of
 * the message that is shown as number `shownIndex`.
 */
export function harnessTurnIndex(raw: Raw, shownIndex: number): number {
  const hidden = [...turnDisplayPromptsFromRaw(raw)].filter(([, text]) => !text).map(([index]) => index);
  let index = shownIndex;
  for (const hiddenIndex of hidden) {
    if (hiddenIndex > index) break;
    index += 1;
  }
  return index;
}

/** Under which index the next message is recorded: the requested one, else the one after the last known turn. */
export function recordedTurnIndex(
  entry: SessionRegistryEntry | undefined,
  requested: number | undefined,
): number | undefined {
  if (requested !== undefined) return harnessTurnIndex(entry?.raw, requested);
  const known = [...turnModesFromRaw(entry?.raw).keys()];
  const last = known.at(-1);
  return last === undefined ? undefined : last + 1;
}

export function storedTurnMode(
  entry: SessionRegistryEntry | undefined,
  turnIndex: number,
): AgentMode | undefined {
  return turnModesFromRaw(entry?.raw).get(turnIndex);
}

export function storedMode(entry: SessionRegistryEntry | undefined): AgentMode | undefined {
  const mode = entry?.raw?.[MODE_KEY];
  return mode === "plan" || mode === "build" ? mode : undefined;
}

export function storedPermissionMode(entry: SessionRegistryEntry | undefined): PermissionMode {
  return normalizePermissionMode(entry?.raw?.[PERMISSION_MODE_KEY]);
}

/** The members of a per-turn record that are named by a turn, in the order of the turns. */
function turnMembers(raw: Raw, key: string): [number, unknown][] {
  const members: [number, unknown][] = [];
  for (const [name, value] of Object.entries(asRecord(raw?.[key]) ?? {})) {
    const index = Number(name);
    if (CANONICAL_INDEX.test(name) && Number.isSafeInteger(index)) members.push([index, value]);
  }
  return members.sort(([left], [right]) => left - right);
}

function commitOf(value: unknown): string | undefined {
  return typeof value === "string" && COMMIT.test(value) ? value : undefined;
}
