import { isDeepStrictEqual } from "node:util";
import { INTERACTION_LIMITS } from "../../../shared/interactions/interaction-requests.ts";
import { asRecord, type JsonRecord } from "../../../shared/text/json-values.ts";
import { boundedSessionId } from "../../../shared/text/session-text.ts";
import { readJson, readJsonResult, withJsonFileLock, writeJson } from "../../state/json-file.ts";

/** Records of a small store: a file with one object, from session id to record. */
export function readSessionRecords(file: string): Readonly<JsonRecord> {
  return asRecord(readJson(file)) ?? {};
}

/** Answered by a change when nothing has to be written. */
export const UNCHANGED = Symbol("unchanged");

/**
 * Lets `change` modify the records under the file's lock, and writes them. False when the file can't be read (it is
 * never overwritten then), `change` answers false, or the write fails.
 */
export function changeSessionRecords(
  file: string,
  change: (records: JsonRecord) => boolean | typeof UNCHANGED,
): boolean {
  try {
    return withJsonFileLock(file, () => {
      const read = readJsonResult(file);
      const stored = read.status === "missing" ? {} : read.status === "ok" ? asRecord(read.value) : null;
      if (!stored) return false;
      const records = { ...stored };
      const outcome = change(records);
      if (outcome === UNCHANGED) return true;
      return outcome && writeJson(file, records, read.status === "ok" ? read.version : null);
    });
  } catch {
    // The lock is in use.
    return false;
  }
}

/** Moves or copies the record of `sourceId` to `targetId`, unless the target has one. */
export function handOnRecord(
  file: string,
  sourceId: string,
  targetId: string,
  { keepSource, carried = (record) => record }: HandOn,
): boolean {
  if (!isRecordKey(sourceId) || !isRecordKey(targetId) || sourceId === targetId) return false;
  return changeSessionRecords(file, (records) => {
    if (!Object.hasOwn(records, sourceId)) return UNCHANGED;
    const record = carried(records[sourceId]);
    const isTaken = Object.hasOwn(records, targetId) && !isDeepStrictEqual(records[targetId], record);
    if (isTaken) return false;
    if (record !== undefined) records[targetId] = record;
    if (!keepSource) delete records[sourceId];
    return true;
  });
}

interface HandOn {
  keepSource: boolean;
  /** The part of the record that applies to the target, or undefined. */
  carried?(record: unknown): unknown;
}

/** Whether the id can be a key in a state file; an invalid one would make the whole file unreadable. */
export function isRecordKey(sessionId: string): boolean {
  return boundedSessionId(sessionId, INTERACTION_LIMITS.identityBytes) !== null;
}
