import { INTERACTION_LIMITS } from "../../shared/interactions/interaction-requests.ts";
import { sessionTitle, withoutMentionMechanism } from "../../shared/prompts/prompt-text.ts";
import { isProjectless, PROJECTLESS_DIRECTORY } from "../../shared/sessions/projectless-folder.ts";
import {
  isRemoteCwd,
  parseRemoteSession,
  type RemoteSessionLink,
} from "../../shared/sessions/remote-target.ts";
import { asArray, asNumber, asRecord, asString, type JsonRecord } from "../../shared/text/json-values.ts";
import { boundedSessionId } from "../../shared/text/session-text.ts";
import { asHarnessId, type HarnessId, LEGACY_SESSION_HARNESS } from "../runners/harness-ids.ts";
import { movedWithState } from "../state/state-directory.ts";
import { parseSessionGoal, type SessionGoal, sameGoal } from "./session-goal.ts";
import { parseSessionHandoff, type SessionHandoff, sameSessionHandoff } from "./session-handoff.ts";

/** Marks a session as the child conversation of a subagent. */
interface SubagentSessionLink {
  runId: string;
  parentSessionId: string;
  parentTurnId: string;
}

/**
 * One session's entry in the list. When it is written, a missing `goal` or `handoff` leaves the stored value, one set
 * to undefined removes it, and a value replaces it. The same holds for `archived` and `pinned`, where false removes.
 */
export interface SessionRegistryEntry {
  cwd: string;
  title: string;
  createdAt: number;
  updatedAt: number;
  /** Absent: the local harness. */
  harness?: Exclude<HarnessId, "omp">;
  remote?: RemoteSessionLink;
  model?: string;
  projectMemoryScopeId?: string;
  goal?: SessionGoal | undefined;
  handoff?: SessionHandoff | undefined;
  subagent?: SubagentSessionLink;
  archived?: boolean;
  pinned?: boolean;
  /** The stored object as it was read, with unknown keys. Readers share it: copy it before a change. */
  raw?: Readonly<Record<string, unknown>>;
}

export type SessionRegistry = ReadonlyMap<string, SessionRegistryEntry>;

/** Optional fields of an entry, in the order in which they are written. */
export const CONTRACT_FIELDS = [
  contractField("goal", parseSessionGoal, sameGoal),
  contractField("handoff", parseSessionHandoff, sameSessionHandoff),
];
export const PLACEMENT_FLAGS = ["archived", "pinned"] as const;

/** The folder of which the session's own was made as a separate copy. */
export const COPY_OF_KEY = "copyOf";
const FORMER_IDS_KEY = "formerIds";

/** Ids that the session had before requests in it were edited; other sessions may still refer to them. */
export const formerIdsOf = ({ raw }: Pick<SessionRegistryEntry, "raw">): string[] =>
  (asArray(raw?.[FORMER_IDS_KEY]) ?? []).filter((id) => typeof id === "string");

export const withFormerIds = (entry: SessionRegistryEntry, ids: readonly string[]): SessionRegistryEntry => {
  const { [FORMER_IDS_KEY]: _, ...raw } = entry.raw ?? {};
  return { ...entry, raw: ids.length > 0 ? { ...raw, [FORMER_IDS_KEY]: ids } : raw };
};

export function isRegistryId(id: unknown): id is string {
  return boundedSessionId(id, INTERACTION_LIMITS.identityBytes) !== null;
}

/** Whether the session is tied to no project memory, not even to one that can't be read. */
export const hasNoMemory = ({ projectMemoryScopeId, raw }: SessionRegistryEntry) =>
  (projectMemoryScopeId ?? raw?.projectMemoryScopeId) === undefined;

export function isMemoryScopeId(id: unknown): id is string {
  return typeof id === "string" && /^[A-Za-z0-9_-]{1,128}$/.test(id);
}

/** The entry for a stored value, or null when it is invalid. */
export function decodeEntry(id: string, stored: unknown, now: number): SessionRegistryEntry | null {
  const raw = asRecord(stored);
  const cwd = asString(raw?.cwd);
  if (!raw || !cwd || !isRegistryId(id)) return null;
  const harness = asHarnessId(asString(raw.harness) ?? LEGACY_SESSION_HARNESS);
  if (!harness) return null;
  if (isRemoteCwd(cwd) && harness !== "vorq-remote") return null;
  const remote = harness === "vorq-remote" ? parseRemoteSession(raw.remote, cwd) : undefined;
  if (harness === "vorq-remote" && !remote) return null;

  const entry: SessionRegistryEntry = {
    cwd: harness === "omp" ? presentFolder(cwd, raw) : cwd,
    title: withoutMentionMechanism(asString(raw.title) ?? sessionTitle("")),
    createdAt: asNumber(raw.createdAt) ?? now,
    updatedAt: asNumber(raw.updatedAt) ?? now,
    raw,
  };
  if (harness !== "omp") entry.harness = harness;
  if (remote) entry.remote = remote;
  const model = asString(raw.model);
  if (model) entry.model = model;
  if (isMemoryScopeId(raw.projectMemoryScopeId)) entry.projectMemoryScopeId = raw.projectMemoryScopeId;
  const goal = parseSessionGoal(raw.goal);
  if (goal) entry.goal = goal;
  const handoff = parseSessionHandoff(raw.handoff);
  if (handoff) entry.handoff = handoff;
  const subagent = readSubagentLink(raw.subagent);
  if (subagent) entry.subagent = subagent;
  for (const flag of PLACEMENT_FLAGS) if (raw[flag] === true) entry[flag] = true;
  return entry;
}

/** The folder of a session without a project moves with the state folder. */
function presentFolder(cwd: string, raw: JsonRecord): string {
  // A session that is tied to the memory of its folder would no longer be accessible by another path.
  const isTied = raw.projectMemoryScopeId !== undefined;
  return isProjectless(cwd) && !isTied ? movedWithState(cwd, PROJECTLESS_DIRECTORY) : cwd;
}

/**
 * The stored form of an entry. Fields that the entry does not contain keep the value that was read, even an invalid
 * one.
 */
export function encodeEntry(entry: SessionRegistryEntry): JsonRecord {
  const { cwd, title, createdAt, updatedAt, projectMemoryScopeId, subagent, harness } = entry;
  const stored: JsonRecord = { ...entry.raw, cwd, title, createdAt, updatedAt };
  const put = (key: string, value: unknown) => {
    if (value === undefined) delete stored[key];
    else stored[key] = value;
  };
  if (projectMemoryScopeId !== undefined) put("projectMemoryScopeId", projectMemoryScopeId);
  if (subagent) put("subagent", subagent);
  for (const flag of PLACEMENT_FLAGS) {
    if (entry[flag] !== undefined) put(flag, entry[flag] || undefined);
  }
  put("model", entry.model || undefined);
  put("harness", harness);
  if (harness === "vorq-remote") put("remote", parseRemoteSession(entry.remote, cwd));
  for (const { key, parse } of CONTRACT_FIELDS) if (key in entry) put(key, parse(entry[key]));
  return stored;
}

function contractField<Key extends "goal" | "handoff", Value>(
  key: Key,
  parse: (value: unknown) => Value | undefined,
  same: (left: Value, right: Value) => boolean,
) {
  /** Whether `wanted` differs from the value that was `read`; an invalid value differs from everything. */
  const differs = (wanted: unknown, read: unknown) => {
    const [left, right] = [parse(wanted), parse(read)];
    return !left || !right || !same(left, right);
  };
  return { key, parse, differs };
}

function readSubagentLink(value: unknown): SubagentSessionLink | undefined {
  const record = asRecord(value);
  const runId = asString(record?.runId);
  const parentSessionId = asString(record?.parentSessionId);
  const parentTurnId = asString(record?.parentTurnId);
  return runId && parentSessionId && parentTurnId ? { runId, parentSessionId, parentTurnId } : undefined;
}
