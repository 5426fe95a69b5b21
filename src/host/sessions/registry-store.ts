import { t } from "../../shared/language/ui-language.ts";
import { asRecord, type JsonRecord } from "../../shared/text/json-values.ts";
import { registryFile } from "../state/retired-registry.ts";
import { isRegistryId, type SessionRegistry, type SessionRegistryEntry } from "./registry-entry.ts";
import { entryChanges } from "./registry-entry-changes.ts";
import { RegistryFile, readRegistryFile } from "./registry-file.ts";
import { admitsMemoryScope, mergeEntry } from "./registry-merge.ts";
import { isWorkedOn } from "./session-activity.ts";

interface RegistryStoreOptions {
  /** A function is asked anew at every read and write. */
  file: string | (() => string);
  now?: () => number;
}

export type SessionRegistryStore = ReturnType<typeof createRegistryStore>;

/**
 * The durable list of sessions over one file. Reading takes no lock. Every change is one step under the lock of the
 * file and answers whether it was stored; nothing is tried again.
 */
export function createRegistryStore({ file, now = Date.now }: RegistryStoreOptions) {
  const list = new RegistryFile(typeof file === "function" ? file : () => file, now);
  return {
    readRegistry: (): SessionRegistry => list.read(),
    getEntry: (sessionId: string): SessionRegistryEntry | undefined => list.entry(sessionId),
    ...listChanges(list),
    ...entryChanges(list),
    ...notesOfUse(list),
  };
}

/** The changes of the list itself. */
function listChanges(list: RegistryFile) {
  return {
    /** Adds a session; refused when its id is taken. */
    claimRegistryEntry(sessionId: string, entry: SessionRegistryEntry): boolean {
      if (!isRegistryId(sessionId) || !admitsMemoryScope(undefined, entry)) return false;
      return list.change((sessions, stored) => {
        if (Object.hasOwn(stored, sessionId)) return false;
        sessions.set(sessionId, entry);
        return true;
      });
    },

    /** Moves a session to a new id, with `entry` merged over what was stored. */
    replaceRegistryEntry(sourceId: string, targetId: string, entry: SessionRegistryEntry): boolean {
      if (sourceId === targetId || !isRegistryId(sourceId) || !isRegistryId(targetId)) return false;
      return list.change((sessions, stored) => {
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
      return list.change((sessions, stored) => {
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

/** Who uses which session, and when. */
function notesOfUse(list: RegistryFile) {
  return {
    /** The session was used now; by `worker`, if that goes on. */
    touchSession(sessionId: string, worker?: string): boolean {
      if (!list.entry(sessionId)) return false;
      return list.activity.note(sessionId, { usedAt: list.now(), ...(worker && { worker }) });
    },

    /** The sessions on which another program than `self` works. */
    workedOnBesides(self: string): string[] {
      return [...list.activity.read()].flatMap(([id, noted]) =>
        isWorkedOn(noted, self, list.now()) ? [id] : [],
      );
    },

    /** Whether another program than `self` was the last to work on the session, at that time or later. */
    workedOnSince(sessionId: string, time: number, self: string): boolean {
      const { usedAt = 0, lastWorker = self } = list.activity.read().get(sessionId) ?? {};
      return lastWorker !== self && usedAt >= time;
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
  const read = readRegistryFile(file);
  if (read.status === "missing") return {};
  return read.status === "ok" ? asRecord(read.value) : null;
}

/** Fails with the reason when the list of sessions can't be read: to go on would look as if there were none. */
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
