import { t } from "../../shared/language/ui-language.ts";
import { asRecord, type JsonRecord } from "../../shared/text/json-values.ts";
import { registryFile } from "../state/retired-registry.ts";
import {
  formerIdsOf,
  isRegistryId,
  type SessionRegistry,
  type SessionRegistryEntry,
  withFormerIds,
} from "./registry-entry.ts";
import { entryChanges } from "./registry-entry-changes.ts";
import { RegistryFile, readRegistryFile } from "./registry-file.ts";
import { admitsMemoryScope, mergeEntry } from "./registry-merge.ts";
import { type Activity, isWorkedOn } from "./session-activity.ts";

interface RegistryStoreOptions {
  /** A function is called at every read and write. */
  file: string | (() => string);
  now?: () => number;
}

export type SessionRegistryStore = ReturnType<typeof createRegistryStore>;

/**
 * The stored list of sessions in one file. Reads take no lock. Every change is one step under the file's lock and
 * answers whether it was stored; failed changes are not repeated.
 */
export function createRegistryStore({ file, now = Date.now }: RegistryStoreOptions) {
  const list = new RegistryFile(typeof file === "function" ? file : () => file, now);
  return {
    readRegistry: (): SessionRegistry => list.read(),
    /** The present id of a session, given that or a former one. */
    currentSessionId(sessionId: string): string {
      const sessions = list.read();
      if (sessions.has(sessionId)) return sessionId;
      return [...sessions].find(([, entry]) => formerIdsOf(entry).includes(sessionId))?.[0] ?? sessionId;
    },
    getEntry: (sessionId: string): SessionRegistryEntry | undefined => list.entry(sessionId),
    ...listChanges(list),
    ...entryChanges(list),
    ...notesOfUse(list),
  };
}

/** Changes that add, replace or remove whole entries. */
function listChanges(list: RegistryFile) {
  return {
    /** Adds a session; refused when its id is taken. `draftId`: the page's name for it until now. */
    claimRegistryEntry(sessionId: string, entry: SessionRegistryEntry, draftId?: string): boolean {
      if (!isRegistryId(sessionId) || !admitsMemoryScope(undefined, entry)) return false;
      return list.change((sessions, stored) => {
        if (Object.hasOwn(stored, sessionId)) return false;
        // For a copy, the former ids belong to its source, which continues to exist.
        sessions.set(sessionId, entry.raw ? withFormerIds(entry, draftId ? [draftId] : []) : entry);
        return true;
      });
    },

    /** Moves a session to a new id and merges `entry` into the stored one. */
    replaceRegistryEntry(sourceId: string, targetId: string, entry: SessionRegistryEntry): boolean {
      if (sourceId === targetId || !isRegistryId(sourceId) || !isRegistryId(targetId)) return false;
      return list.change(
        (sessions, stored) =>
          !Object.hasOwn(stored, targetId) && move(sessions, { sourceId, targetId, entry }),
      );
    },

    /**
     * The same for many sessions in one write. What is listed under a new id already gives way. Answers the sessions that
     * have moved.
     */
    moveRegistryEntries(moves: readonly RegistryMove[]): RegistryMove[] {
      let moved: RegistryMove[] = [];
      const isWritten = list.change((sessions) => {
        moved = moves.filter((one) => move(sessions, one));
        return moved.length > 0;
      });
      return isWritten ? moved : [];
    },

    /** Merges changed entries and deletes others, all in one write or not at all. */
    saveRegistry(
      changed: Readonly<Record<string, SessionRegistryEntry>>,
      deleting: readonly string[] = [],
    ): boolean {
      if (![...Object.keys(changed), ...deleting].every(isRegistryId)) return false;
      return list.change((sessions, stored) => {
        for (const [id, entry] of Object.entries(changed)) {
          const current = sessions.get(id);
          const merged = mergeEntry(current, entry);
          // A stored entry that is invalid here may be valid for another program.
          if (!merged || (!current && Object.hasOwn(stored, id))) return false;
          sessions.set(id, merged);
        }
        for (const id of deleting) sessions.delete(id);
        return true;
      });
    },

    /** Replaces the ids of memory scopes in all sessions. True when no session has an old id any more. */
    moveMemoryScopes(moved: ReadonlyMap<string, string>): boolean {
      let nothingToDo = false;
      const written = list.change((sessions) => {
        const bound = [...sessions].filter(([, entry]) => moved.has(entry.projectMemoryScopeId ?? ""));
        nothingToDo = bound.length === 0;
        for (const [id, entry] of bound) {
          const projectMemoryScopeId = moved.get(entry.projectMemoryScopeId ?? "") ?? "";
          sessions.set(id, { ...entry, projectMemoryScopeId });
        }
        return !nothingToDo;
      });
      return written || nothingToDo;
    },

    /** Removes a stored key from every session, which a save can't do. */
    scrubRawField(field: string): boolean {
      if (!/^[A-Za-z][A-Za-z0-9]{0,63}$/.test(field) || field === "projectMemoryScopeId") return false;
      let nothingToDo = false;
      const written = list.change((sessions) => {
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
  };
}

interface RegistryMove {
  sourceId: string;
  targetId: string;
  entry: SessionRegistryEntry;
}

function move(
  sessions: Map<string, SessionRegistryEntry>,
  { sourceId, targetId, entry }: RegistryMove,
): boolean {
  const source = sessions.get(sourceId);
  const merged = source && mergeEntry(source, entry);
  if (!merged) return false;
  sessions.delete(sourceId);
  sessions.set(targetId, withFormerIds(merged, [...formerIdsOf(source), sourceId]));
  return true;
}

/** The work that follows a turn's end is finished by then. */
const ENDS_WITHIN_MS = 60_000;

/** Records who uses which session, and when. */
function notesOfUse(list: RegistryFile) {
  return {
    /** Notes that the session is in use now; with `worker`, that a program goes on working on it. */
    touchSession(sessionId: string, worker?: string): boolean {
      if (!list.entry(sessionId)) return false;
      return list.activity.note(sessionId, { usedAt: list.now(), ...(worker && { worker }) });
    },

    /** The sessions on which other programs than `self` work. */
    workedOnBesides(self: string): string[] {
      return [...list.activity.read()].flatMap(([id, noted]) =>
        isWorkedOn(noted, self, list.now()) ? [id] : [],
      );
    },

    /** The sessions on which an ended program may have been at work. */
    leftAtWork(): string[] {
      const noted = [...list.activity.read()];
      const last = noted.reduce((latest, [, { usedAt }]) => Math.max(latest, usedAt), 0);
      const isLeft = (activity: Activity) =>
        activity.worker ? !isWorkedOn(activity, "", list.now()) : last - activity.usedAt < ENDS_WITHIN_MS;
      return noted.flatMap(([id, activity]) => (isLeft(activity) ? [id] : []));
    },

    /** Whether another program than `self` was the last to work on the session, and did so at or after `time`. */
    workedOnSince(sessionId: string, time: number, self: string): boolean {
      const { usedAt = 0, lastWorker = self } = list.activity.read().get(sessionId) ?? {};
      return lastWorker !== self && usedAt >= time;
    },
  };
}

/** The registry of this host's state folder. */
export const {
  readRegistry,
  currentSessionId,
  getEntry,
  claimRegistryEntry,
  replaceRegistryEntry,
  moveRegistryEntries,
  saveRegistry,
  scrubRawField: scrubRegistryRawField,
  bindSessionMemoryScope,
  moveMemoryScopes,
  touchSession,
  workedOnBesides,
  workedOnSince,
  leftAtWork,
  setSessionGoal,
  setSessionHandoff,
  updateSessionHandoff,
  setSessionArchived,
  setSessionPinned,
  commitSessionGoalVerificationRun,
} = createRegistryStore({ file: registryFile });

/** The error when a session could not be removed from the list, for instance on a full disk. */
export const entryRemains = () =>
  new Error(
    t(
      "A sessão não pôde ser removida da lista. Tente novamente.",
      "The session couldn't be removed from the list. Try again.",
    ),
  );

/** All stored entries of the registry file, invalid ones included; null when it can't be read. */
export function storedSessions(file = registryFile()): JsonRecord | null {
  const read = readRegistryFile(file);
  if (read.status === "missing") return {};
  return read.status === "ok" ? asRecord(read.value) : null;
}

/** Throws the reason when the list of sessions can't be read, since going on would look as if there were none. */
export function assertRegistryReadable(file = registryFile()): void {
  const read = readRegistryFile(file);
  if (read.status !== "corrupt" && (read.status === "missing" || asRecord(read.value))) return;
  const reason =
    read.status === "corrupt" ? read.error : t("não é uma lista de sessões", "it isn't a list of sessions");
  throw new Error(
    t(
      `Não foi possível ler a lista de sessões em ${file}: ${reason}. Corrija o arquivo ou restaure uma cópia e tente novamente.`,
      `Couldn't read the session list in ${file}: ${reason}. Fix the file or restore a copy of it and try again.`,
    ),
  );
}
