import { dirname, join } from "node:path";
import { getLanguage, type UiLanguage } from "../../shared/language/ui-language.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { asRecord, type JsonRecord } from "../../shared/text/json-values.ts";
import { log } from "../diagnostics/log.ts";
import { MAX_JSON_FILE_BYTES, readJsonResult, withJsonFileLock, writeJson } from "../state/json-file.ts";
import {
  decodeEntry,
  encodeEntry,
  type SessionRegistry,
  type SessionRegistryEntry,
} from "./registry-entry.ts";
import { type Activity, SessionActivity } from "./session-activity.ts";

/** It grows for as long as somebody works: a schedule alone can begin thousands of sessions in a month. */
const MAX_REGISTRY_BYTES = 4 * MAX_JSON_FILE_BYTES;

/** What an unchanged file was read as. The language is part of it: sessions without a title have a text for one. */
interface KnownList {
  stored: JsonRecord;
  language: UiLanguage;
  sessions: SessionRegistry;
}

/** The same with the times of last use that were known. */
interface KnownUse {
  list: KnownList;
  at: ReadonlyMap<string, Activity>;
  sessions: SessionRegistry;
}

/** The file with the list of sessions, and the one beside it that says when each was used last. */
export class RegistryFile {
  readonly activity = new SessionActivity(() => join(dirname(this.#path()), "session-activity.jsonl"));
  readonly now: () => number;
  readonly #path: () => string;
  #list: KnownList | undefined;
  #use: KnownUse | undefined;

  constructor(path: () => string, now: () => number) {
    this.#path = path;
    this.now = now;
  }

  /** Takes no lock. */
  read(): SessionRegistry {
    const list = this.#readList();
    const at = this.activity.read();
    if (this.#use?.list !== list || this.#use.at !== at) {
      this.#use = { list, at, sessions: used(new Map(list.sessions), at) };
    }
    return this.#use.sessions;
  }

  entry(sessionId: string): SessionRegistryEntry | undefined {
    const stored = readStored(this.#path());
    if (!Object.hasOwn(stored, sessionId)) return undefined;
    const entry = decodeEntry(sessionId, stored[sessionId], this.now());
    return entry ? usedEntry(entry, this.activity.read().get(sessionId)) : undefined;
  }

  /** Lets `mutate` change the sessions under the lock of the file, and writes them when it answers true. */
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
        const sessions = used(decodeRegistry(stored, this.now()), this.activity.read());
        const unreadable = new Set(Object.keys(stored).filter((id) => !sessions.has(id)));
        if (!mutate(sessions, stored)) return false;
        const pairs = encodeRegistry(sessions, stored, unreadable);
        const version = read.status === "ok" ? read.version : null;
        const isWritten = writeJson(target, pairs, version, MAX_REGISTRY_BYTES);
        if (isWritten) this.activity.trim();
        return isWritten;
      });
    } catch (error) {
      log("sessions", "could not change", target, errorMessage(error));
      return false;
    }
  }

  /** Replaces the entry of a session that exists by what `change` makes of it; null refuses. */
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

  #readList(): KnownList {
    const stored = readStored(this.#path());
    const language = getLanguage();
    if (this.#list?.stored !== stored || this.#list.language !== language) {
      const sessions = decodeRegistry(stored, this.now());
      // The next reader gets the same ones.
      for (const entry of sessions.values()) Object.freeze(entry);
      this.#list = { stored, language, sessions };
    }
    return this.#list;
  }
}

export const readRegistryFile = (file: string) => readJsonResult(file, MAX_REGISTRY_BYTES);

function readStored(file: string): JsonRecord {
  const read = readRegistryFile(file);
  return (read.status === "ok" && asRecord(read.value)) || {};
}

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
