import { linkSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import { getLanguage, type UiLanguage } from "../../shared/language/ui-language.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { asRecord, type JsonRecord } from "../../shared/text/json-values.ts";
import { log } from "../diagnostics/log.ts";
import { writePrivateFile } from "../files/private-file.ts";
import {
  asRead,
  MAX_JSON_FILE_BYTES,
  readJsonResult,
  withJsonFileLock,
  writeJson,
} from "../state/json-file.ts";
import {
  decodeEntry,
  encodeEntry,
  type SessionRegistry,
  type SessionRegistryEntry,
} from "./registry-entry.ts";
import { type Activity, SessionActivity } from "./session-activity.ts";

/** Larger than for other files, since schedules alone can begin thousands of sessions a month. */
export const MAX_REGISTRY_BYTES = 4 * MAX_JSON_FILE_BYTES;

/**
 * The result of the last read, valid while the file is unchanged. Depends on the language, since sessions without a
 * title get a translated one.
 */
interface KnownList {
  stored: JsonRecord;
  language: UiLanguage;
  sessions: SessionRegistry;
}

/** The same list with the times of last use, valid while those are unchanged. */
interface KnownUse {
  list: KnownList;
  at: ReadonlyMap<string, Activity>;
  sessions: SessionRegistry;
}

/** The file with the list of sessions, and the file beside it with the times of their last use. */
export class RegistryFile {
  readonly activity = new SessionActivity(() => join(dirname(this.#path()), "session-activity.jsonl"));
  readonly now: () => number;
  readonly #path: () => string;
  /**
   * The entries by what is stored of them. Of thousands of sessions usually one changes: all others stay the same
   * objects, by which those who show or compare the list see at once that nothing has changed.
   */
  #entries = new WeakMap<object, SessionRegistryEntry>();
  #list: KnownList | undefined;
  #use: KnownUse | undefined;

  constructor(path: () => string, now: () => number) {
    this.#path = path;
    this.now = now;
  }

  /** Reads without a lock. */
  read(): SessionRegistry {
    const list = this.#decoded(readStored(this.#path()));
    const at = this.activity.read();
    if (this.#use?.list !== list || this.#use.at !== at) {
      this.#use = { list, at, sessions: used(list.sessions, at) };
    }
    return this.#use.sessions;
  }

  entry(sessionId: string): SessionRegistryEntry | undefined {
    const stored = readStored(this.#path());
    if (!Object.hasOwn(stored, sessionId)) return undefined;
    const entry = decodeEntry(sessionId, stored[sessionId], this.now());
    return entry ? usedEntry(entry, this.activity.read().get(sessionId)) : undefined;
  }

  /** Lets `mutate` change the sessions under the file's lock, and writes them when it answers true. */
  change(
    mutate: (sessions: Map<string, SessionRegistryEntry>, stored: Readonly<JsonRecord>) => boolean,
  ): boolean {
    const target = this.#path();
    try {
      return withJsonFileLock(target, () => {
        const read = readRegistryFile(target);
        if (read.status === "corrupt") throw new Error(read.error);
        const stored = read.status === "ok" ? asRecord(read.value) : {};
        if (!stored) throw new Error("It holds no list of sessions.");
        const before = this.#decoded(stored).sessions;
        const sessions = used(before, this.activity.read());
        if (!mutate(sessions, stored)) return false;
        const pairs = encodeRegistry(sessions, before, stored);
        const version = read.status === "ok" ? read.version : null;
        keepPrevious(target, stored, pairs);
        const isWritten = writeJson(target, pairs, version, MAX_REGISTRY_BYTES);
        if (isWritten) this.activity.trim(this.now());
        return isWritten;
      });
    } catch (error) {
      log("sessions", "could not change", target, errorMessage(error));
      return false;
    }
  }

  /** Replaces the entry of an existing session by the result of `change`; null refuses the change. */
  changeEntry(
    sessionId: string,
    change: (entry: SessionRegistryEntry) => SessionRegistryEntry | null,
  ): boolean {
    return this.change((sessions) => {
      const entry = sessions.get(sessionId);
      const changed = entry && change(entry);
      if (!changed) return false;
      sessions.set(sessionId, changed);
      return true;
    });
  }

  #decoded(stored: JsonRecord): KnownList {
    const language = getLanguage();
    if (this.#list?.language !== language) this.#entries = new WeakMap();
    if (this.#list?.stored !== stored || this.#list.language !== language) {
      const sessions = new Map<string, SessionRegistryEntry>();
      for (const [id, value] of Object.entries(stored)) {
        const entry = this.#entries.get(value as object) ?? decodeEntry(id, value, this.now());
        if (!entry) continue;
        sessions.set(id, entry);
        // Frozen, since the next reader gets the same object.
        this.#entries.set(value as object, Object.freeze(entry));
      }
      this.#list = { stored, language, sessions };
    }
    return this.#list;
  }
}

/** The list as it was before its last change, in case the file is lost. */
export const previousList = (file: string) => `${file}.previous`;

/**
 * Keeps the replaced file under a second name, which needs no write. A deleted session must not stay in it: then the
 * new list is copied instead.
 */
function keepPrevious(file: string, stored: JsonRecord, next: JsonRecord): void {
  const previous = previousList(file);
  try {
    rmSync(previous, { force: true });
    const ids = Object.keys(stored);
    if (ids.some((id) => !Object.hasOwn(next, id))) writePrivateFile(previous, JSON.stringify(next));
    else if (ids.length > 0) linkSync(file, previous);
  } catch {
    // Some file systems don't support hard links.
  }
}

export const readRegistryFile = (file: string) => readJsonResult(file, MAX_REGISTRY_BYTES);

function readStored(file: string): JsonRecord {
  const read = readRegistryFile(file);
  return (read.status === "ok" && asRecord(read.value)) || {};
}

/** The stored form of all sessions in their order. What has not changed since `before` stays as it is. */
function encodeRegistry(
  sessions: SessionRegistry,
  before: SessionRegistry,
  stored: Readonly<JsonRecord>,
): Readonly<JsonRecord> {
  const pairs: [string, unknown][] = [];
  for (const [id, value] of Object.entries(stored)) {
    const entry = sessions.get(id);
    // An entry that can't be read is in neither list.
    const isUnchanged = entry === before.get(id) && (!entry || isComplete(entry));
    if (isUnchanged) pairs.push([id, value]);
    else if (entry) pairs.push([id, asRead(encodeEntry(entry))]);
  }
  for (const [id, entry] of sessions) {
    if (!Object.hasOwn(stored, id)) pairs.push([id, asRead(encodeEntry(entry))]);
  }
  return Object.freeze(Object.fromEntries(pairs));
}

/** Whether nothing had to be made up for the entry as it was read. What was made up is written, so that it stays. */
const isComplete = ({ raw, title, createdAt, updatedAt }: SessionRegistryEntry) =>
  raw?.title === title && raw.createdAt === createdAt && raw.updatedAt === updatedAt;

/** The sessions with the time of their last use, which may be later than in the list. */
function used(list: SessionRegistry, at: ReadonlyMap<string, Activity>): Map<string, SessionRegistryEntry> {
  const sessions = new Map(list);
  for (const [id, activity] of at) {
    const entry = sessions.get(id);
    if (entry) sessions.set(id, usedEntry(entry, activity));
  }
  return sessions;
}

function usedEntry(entry: SessionRegistryEntry, { usedAt }: Activity = { usedAt: 0 }): SessionRegistryEntry {
  return usedAt > entry.updatedAt ? { ...entry, updatedAt: usedAt } : entry;
}
