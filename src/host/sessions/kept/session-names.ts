/*
 * Stores the names that people give sessions, lays them over the titles of session rows, and
 * numbers the title of a copy. All writes go through the locked helpers of the record store. The
 * keeper treats two cases differently: a session that goes on under another id keeps its name as
 * it is, while a second conversation gets a numbered one.
 */
import { join } from "node:path";
import type { SessionMeta } from "../../../shared/protocol/agent-events.ts";
import { asRecord, str } from "../../../shared/text/json-values.ts";
import { storeRoot } from "../../state/state-directory.ts";
import type { SessionRegistryEntry } from "../registry-entry.ts";
import { readRegistry } from "../registry-store.ts";
import type { SessionKeeper } from "./session-keeper.ts";
import {
  changeSessionRecords,
  handOnRecord,
  isRecordKey,
  readSessionRecords,
  UNCHANGED,
} from "./session-records.ts";

const namesFile = () => join(storeRoot(), "session-names.json");

/** The names that people gave their sessions; they are shown instead of the session's own title. */
export function readSessionNames(): Map<string, string> {
  const names = new Map<string, string>();
  for (const [sessionId, record] of Object.entries(readSessionRecords(namesFile()))) {
    const name = str(asRecord(record)?.name).trim();
    if (name) names.set(sessionId, name);
  }
  return names;
}

/** Stores a name; a blank one brings back the session's own title. */
export function setSessionName(sessionId: string, name: string): boolean {
  if (!isRecordKey(sessionId)) return false;
  return changeSessionRecords(namesFile(), (records) => {
    const wanted = name.trim();
    // Other fields of the record survive a new name, whereas a blank name drops the whole record.
    if (wanted) records[sessionId] = { ...asRecord(records[sessionId]), name: wanted };
    else if (Object.hasOwn(records, sessionId)) delete records[sessionId];
    else return UNCHANGED;
    return true;
  });
}

function forgetSessionName(sessionId: string): void {
  setSessionName(sessionId, "");
}

/** Moves the name, unless the target has one. */
export const moveSessionName = (sourceId: string, targetId: string) =>
  handOnRecord(namesFile(), sourceId, targetId, { keepSource: false });

/**
 * Leaves the source's name in place; a later move finds an equal record at the target and so isn't
 * refused.
 */
const copySessionName = (sourceId: string, targetId: string) =>
  handOnRecord(namesFile(), sourceId, targetId, { keepSource: true });

/** The numbered title of a copy, as in "Fix login (2)". */
export function forkedTitle(base: string, taken: Iterable<string>): string {
  // "Fix login (2)" becomes "Fix login", so copies of copies don't pile up numbers. If nothing is
  // left, as with " (2)", the trimmed title itself is the root.
  const root = base.replace(/\s+\(\d+\)\s*$/, "").trim() || base.trim();
  if (!root) return base;
  const titles = new Set([...taken].map((title) => title.trim()));
  // When every number up to 999 is taken, the title is returned without a new one.
  for (let number = 2; number <= 999; number++) {
    const title = `${root} (${number})`;
    if (!titles.has(title)) return title;
  }
  return base;
}

export function withSessionNames<Row extends Pick<SessionMeta, "id" | "title">>(rows: Row[]): Row[] {
  const names = readSessionNames();
  // Without names the same array is returned; otherwise only the renamed rows are new objects.
  if (names.size === 0) return rows;
  return rows.map((row) => {
    const title = names.get(row.id);
    return title === undefined ? row : { ...row, title };
  });
}

function nameCopy(source: string, target: string): void {
  const names = readSessionNames();
  const registry = readRegistry();
  const titleOf = (sessionId: string, entry: SessionRegistryEntry | undefined) =>
    names.get(sessionId) ?? entry?.title ?? "";
  const base = titleOf(source, registry.get(source));
  if (!base.trim()) return;
  // Compares with titles as they are shown, so a name given by a person also blocks a number.
  const taken = [...registry].map(([sessionId, entry]) => titleOf(sessionId, entry));
  setSessionName(target, forkedTitle(base, taken));
}

export const nameKeeper: SessionKeeper = {
  forget: forgetSessionName,
  prepare: copySessionName,
  move: moveSessionName,
  copy: nameCopy,
};
