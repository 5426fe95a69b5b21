import { dirname, join } from "node:path";
import { getLanguage, t, type UiLanguage } from "../../shared/language/ui-language.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { asRecord, type JsonRecord } from "../../shared/text/json-values.ts";
import { log } from "../diagnostics/log.ts";
import { MAX_JSON_FILE_BYTES, readJsonResult, withJsonFileLock, writeJson } from "../state/json-file.ts";
import { registryFile } from "../state/retired-registry.ts";
import {
  decodeEntry,
  encodeEntry,
  isMemoryScopeId,
  isRegistryId,
  type SessionRegistry,
  type SessionRegistryEntry,
} from "./registry-entry.ts";
import { admitsMemoryScope, mergeEntry } from "./registry-merge.ts";
import { type Activity, isWorkedOn, SessionActivity } from "./session-activity.ts";
import { parseSessionGoal, type SessionGoal, type SessionGoalRun } from "./session-goal.ts";
import { parseSessionHandoff, type SessionHandoff } from "./session-handoff.ts";

/** It grows for as long as somebody works: a schedule alone can begin thousands of sessions in a month. */
const MAX_REGISTRY_BYTES = 4 * MAX_JSON_FILE_BYTES;
const readList = (file: string) => readJsonResult(file, MAX_REGISTRY_BYTES);

export interface RegistryStoreOptions {
  /** A function is asked anew at every read and write. */
  file: string | (() => string);
  now?: () => number;
}

export type SessionRegistryStore = ReturnType<typeof createRegistryStore>;

/** What `updateSessionHandoff` gets and answers: undefined removes the handoff, false leaves it as it is. */
export type HandoffUpdate = (current: SessionHandoff | undefined) => SessionHandoff | undefined | false;

/**
 * The durable list of sessions over one file. Reading takes no lock. Every change is one step under the lock of the
 * file and answers whether it was stored; nothing is tried again.
 */
export function createRegistryStore({ file, now = Date.now }: RegistryStoreOptions) {
  const path = () => (typeof file === "function" ? file() : file);
  const activity = new SessionActivity(() => join(dirname(path()), "session-activity.jsonl"));

  /** Lets `mutate` change the sessions and writes them when it answers true. */
  function transaction(
    mutate: (sessions: Map<string, SessionRegistryEntry>, stored: Readonly<JsonRecord>) => boolean,
  ): boolean {
    const target = path();
    try {
      return withJsonFileLock(target, () => {
        const read = readList(target);
        if (read.status === "corrupt") throw new Error(read.error);
        const stored = read.status === "ok" ? asRecord(read.value) : {};
        if (!stored) throw new Error("It holds no list of sessions.");
        const sessions = used(decodeRegistry(stored, now()), activity.read());
        const unreadable = new Set(Object.keys(stored).filter((id) => !sessions.has(id)));
        if (!mutate(sessions, stored)) return false;
        const pairs = encodeRegistry(sessions, stored, unreadable);
        const version = read.status === "ok" ? read.version : null;
        const isWritten = writeJson(target, pairs, version, MAX_REGISTRY_BYTES);
        if (isWritten) activity.trim();
        return isWritten;
      });
    } catch (error) {
      log("sessions", "could not change", target, errorMessage(error));
      return false;
    }
  }

  /** Replaces the entry of a session that exists by what `change` makes of it; null refuses. */
  function changeEntry(
    sessionId: string,
    change: (entry: SessionRegistryEntry) => SessionRegistryEntry | null,
  ): boolean {
    return transaction((sessions) => {
      const entry = sessions.get(sessionId);
      const changed = entry && change(entry);
      if (!changed) return false;
      sessions.set(sessionId, changed);
      return true;
    });
  }

  /** What an unchanged file was read as. The language is part of it: sessions without a title have a text for one. */
  let lastRead: { stored: JsonRecord; language: UiLanguage; sessions: SessionRegistry } | undefined;
  let lastUsed:
    | { read: typeof lastRead; at: ReadonlyMap<string, Activity>; sessions: SessionRegistry }
    | undefined;

  const entryOf = (sessionId: string): SessionRegistryEntry | undefined => {
    const stored = readStored(path());
    if (!Object.hasOwn(stored, sessionId)) return undefined;
    const entry = decodeEntry(sessionId, stored[sessionId], now());
    return entry ? usedEntry(entry, activity.read().get(sessionId)) : undefined;
  };

  return {
    readRegistry(): SessionRegistry {
      const stored = readStored(path());
      const language = getLanguage();
      if (lastRead?.stored !== stored || lastRead.language !== language) {
        const sessions = decodeRegistry(stored, now());
        // The next reader gets the same ones.
        for (const entry of sessions.values()) Object.freeze(entry);
        lastRead = { stored, language, sessions };
      }
      const at = activity.read();
      if (lastUsed?.read !== lastRead || lastUsed.at !== at) {
        lastUsed = { read: lastRead, at, sessions: used(new Map(lastRead.sessions), at) };
      }
      return lastUsed.sessions;
    },

    getEntry: entryOf,

    /** Adds a session; refused when its id is taken. */
    claimRegistryEntry(sessionId: string, entry: SessionRegistryEntry): boolean {
      if (!isRegistryId(sessionId) || !admitsMemoryScope(undefined, entry)) return false;
      return transaction((sessions, stored) => {
        if (Object.hasOwn(stored, sessionId)) return false;
        sessions.set(sessionId, entry);
        return true;
      });
    },

    /** Moves a session to a new id, with `entry` merged over what was stored. */
    replaceRegistryEntry(sourceId: string, targetId: string, entry: SessionRegistryEntry): boolean {
      if (sourceId === targetId || !isRegistryId(sourceId) || !isRegistryId(targetId)) return false;
      return transaction((sessions, stored) => {
        const source = sessions.get(sourceId);
        const merged = source && mergeEntry(source, entry);
        if (!merged || Object.hasOwn(stored, targetId)) return false;
        sessions.delete(sourceId);
        sessions.set(targetId, merged);
        return true;
      });
    },

    /** Merges the changed entries into the stored ones, then deletes; all of it or nothing. */
    saveRegistry(
      changed: Readonly<Record<string, SessionRegistryEntry>>,
      deleting: readonly string[] = [],
    ): boolean {
      if (![...Object.keys(changed), ...deleting].every(isRegistryId)) return false;
      return transaction((sessions, stored) => {
        for (const [id, entry] of Object.entries(changed)) {
          const current = sessions.get(id);
          const merged = mergeEntry(current, entry);
          // An id that is stored but can't be read belongs to somebody who can.
          if (!merged || (!current && Object.hasOwn(stored, id))) return false;
          sessions.set(id, merged);
        }
        for (const id of deleting) sessions.delete(id);
        return true;
      });
    },

    /** Removes one stored key from every session; a save never can. */
    scrubRawField(field: string): boolean {
      if (!/^[A-Za-z][A-Za-z0-9]{0,63}$/.test(field) || field === "projectMemoryScopeId") return false;
      let nothingToDo = false;
      const written = transaction((sessions) => {
        const holders = [...sessions].filter(([, { raw }]) => raw && Object.hasOwn(raw, field));
        nothingToDo = holders.length === 0;
        for (const [id, entry] of holders) {
          const { [field]: _scrubbed, ...raw } = entry.raw ?? {};
          sessions.set(id, { ...entry, raw });
        }
        return !nothingToDo;
      });
      return written || nothingToDo;
    },

    /** Binds a session to a project memory, once and for good. */
    bindSessionMemoryScope(sessionId: string, scopeId: string): boolean {
      if (!isRegistryId(sessionId) || !isMemoryScopeId(scopeId)) return false;
      return changeEntry(sessionId, (entry) => {
        const bound = entry.raw && "projectMemoryScopeId" in entry.raw;
        if (bound && entry.projectMemoryScopeId !== scopeId) return null;
        return { ...entry, projectMemoryScopeId: scopeId };
      });
    },

    /** The session was used now; by `worker`, if that goes on. */
    touchSession(sessionId: string, worker?: string): boolean {
      if (!entryOf(sessionId)) return false;
      return activity.note(sessionId, { usedAt: now(), ...(worker && { worker }) });
    },

    /** The sessions on which another program than `self` works. */
    workedOnBesides(self: string): string[] {
      return [...activity.read()].flatMap(([id, noted]) => (isWorkedOn(noted, self, now()) ? [id] : []));
    },

    /** Whether another program than `self` was the last to work on the session, at that time or later. */
    workedOnSince(sessionId: string, time: number, self: string): boolean {
      const { usedAt = 0, lastWorker = self } = activity.read().get(sessionId) ?? {};
      return lastWorker !== self && usedAt >= time;
    },

    setSessionGoal(sessionId: string, goal?: SessionGoal): boolean {
      const parsed = parseSessionGoal(goal);
      if (goal !== undefined && !parsed) return false;
      return changeEntry(sessionId, (entry) => ({ ...entry, goal: parsed }));
    },

    setSessionHandoff(sessionId: string, handoff?: SessionHandoff): boolean {
      const parsed = parseSessionHandoff(handoff);
      if (handoff !== undefined && !parsed) return false;
      return changeEntry(sessionId, (entry) => ({ ...entry, handoff: parsed }));
    },

    /** `update` runs under the lock of the file and must not write the registry itself. */
    updateSessionHandoff(sessionId: string, update: HandoffUpdate): boolean {
      return changeEntry(sessionId, (entry) => {
        const unreadable = entry.raw && "handoff" in entry.raw && !entry.handoff;
        if (unreadable) return null;
        const updated = update(entry.handoff);
        if (updated === false) return null;
        const handoff = parseSessionHandoff(updated);
        return updated === undefined || handoff ? { ...entry, handoff } : null;
      });
    },

    /** A session that was put away or brought back starts unpinned. */
    setSessionArchived(sessionId: string, archived: boolean): boolean {
      return changeEntry(sessionId, (entry) => ({ ...entry, archived, pinned: false }));
    },

    /** Pinning brings a session back out of the archive. */
    setSessionPinned(sessionId: string, pinned: boolean): boolean {
      return changeEntry(sessionId, (entry) => ({ ...entry, pinned, ...(pinned && { archived: false }) }));
    },

    /** Records a run of the goal's verification unless the command changed or a later run is known. */
    commitSessionGoalVerificationRun(
      sessionId: string,
      command: string,
      run: SessionGoalRun,
    ): "saved" | "changed" | "stale" | "failed" {
      let refusal: "changed" | "stale" | undefined;
      const saved = changeEntry(sessionId, (entry) => {
        const verification = entry.goal?.verification;
        if (verification?.command !== command) refusal = "changed";
        else if ((verification.lastRun?.ranAt ?? -1) >= run.ranAt) refusal = "stale";
        const goal = parseSessionGoal({ ...entry.goal, verification: { command, lastRun: run } });
        return refusal || !goal ? null : { ...entry, goal };
      });
      return saved ? "saved" : (refusal ?? "failed");
    },
  };
}

/** The registry of this host. */
export const {
  readRegistry,
  getEntry,
  claimRegistryEntry,
  replaceRegistryEntry,
  saveRegistry,
  scrubRawField: scrubRegistryRawField,
  bindSessionMemoryScope,
  touchSession,
  workedOnBesides,
  workedOnSince,
  setSessionGoal,
  setSessionHandoff,
  updateSessionHandoff,
  setSessionArchived,
  setSessionPinned,
  commitSessionGoalVerificationRun,
} = createRegistryStore({ file: registryFile });

/** The stored pairs of the registry file as they stand, those that no reader sees included; null when unreadable. */
export function storedSessions(file = registryFile()): JsonRecord | null {
  const read = readList(file);
  if (read.status === "missing") return {};
  return read.status === "ok" ? asRecord(read.value) : null;
}

const readStored = (file: string): JsonRecord => storedSessions(file) ?? {};

function decodeRegistry(stored: JsonRecord, now: number): Map<string, SessionRegistryEntry> {
  const sessions = new Map<string, SessionRegistryEntry>();
  for (const [id, value] of Object.entries(stored)) {
    const entry = decodeEntry(id, value, now);
    if (entry) sessions.set(id, entry);
  }
  return sessions;
}

/** The sessions in their stored order; pairs that no reader sees stay as and where they were. */
function encodeRegistry(
  sessions: SessionRegistry,
  stored: Readonly<JsonRecord>,
  unreadable: ReadonlySet<string>,
): JsonRecord {
  const pairs = new Map<string, unknown>();
  for (const [id, value] of Object.entries(stored)) {
    const entry = sessions.get(id);
    if (entry) pairs.set(id, encodeEntry(entry));
    else if (unreadable.has(id)) pairs.set(id, value);
  }
  for (const [id, entry] of sessions) if (!pairs.has(id)) pairs.set(id, encodeEntry(entry));
  return Object.fromEntries(pairs);
}

/** The sessions with the time of their last use, which may be later than the list says. */
function used(
  sessions: Map<string, SessionRegistryEntry>,
  at: ReadonlyMap<string, Activity>,
): Map<string, SessionRegistryEntry> {
  for (const [id, activity] of at) {
    const entry = sessions.get(id);
    if (entry) sessions.set(id, usedEntry(entry, activity));
  }
  return sessions;
}

function usedEntry(entry: SessionRegistryEntry, { usedAt }: Activity = { usedAt: 0 }): SessionRegistryEntry {
  return usedAt > entry.updatedAt ? { ...entry, updatedAt: usedAt } : entry;
}

/** Fails with the reason when the list of sessions can't be read: to go on would look as if there were none. */
export function assertRegistryReadable(file = registryFile()): void {
  const read = readList(file);
  if (read.status !== "corrupt" && (read.status === "missing" || asRecord(read.value))) return;
  const reason =
    read.status === "corrupt" ? read.error : t("não é uma lista de sessões", "it is no list of sessions");
  throw new Error(
    t(
      `Não foi possível ler a lista de sessões em ${file}: ${reason}. Corrija o arquivo ou restaure uma cópia e tente novamente.`,
      `Couldn't read the list of sessions in ${file}: ${reason}. Fix the file or restore a copy of it and try again.`,
    ),
  );
}
