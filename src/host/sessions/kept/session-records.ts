import { isDeepStrictEqual } from "node:util";
import { INTERACTION_LIMITS } from "../../../shared/interactions/interaction-requests.ts";
import { asRecord, type JsonRecord } from "../../../shared/text/json-values.ts";
import { boundedSessionId } from "../../../shared/text/session-text.ts";
import { readJson, readJsonResult, withJsonFileLock, writeJson } from "../../state/json-file.ts";

/** What a small store keeps of each session: a file of one object, session id to record. */
export function readSessionRecords(file: string): Readonly<JsonRecord> {
  return asRecord(readJson(file)) ?? {};
}

/** The answer of a change that needs no write. */
export const UNCHANGED = Symbol("unchanged");

/**
 * Lets `change` alter the records under the file's lock and writes them. False when the file can't be read (it is
 * then never written over), the change is refused (false) or the write fails.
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
    // The lock could not be had.
    return false;
  }
}

/** Gives `targetId` what the file keeps of `sourceId`. A target that has something else of its own keeps that. */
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
  /** What of the record holds for the target; undefined when nothing does. */
  carried?(record: unknown): unknown;
}

/** Ids that pass can be keys of a state file; one that doesn't would make the whole file unreadable. */
export function isRecordKey(sessionId: string): boolean {
  return boundedSessionId(sessionId, INTERACTION_LIMITS.identityBytes) !== null;
}
