/*
 * Keeps the marks that people set in a conversation, in one JSON file that maps a session id to a
 * record with a list of chapters. Changes run inside `changeSessionRecords`, which hands the
 * callback a copy of the records under the file's lock and writes it back only when the callback
 * answers true. Moving and copying share one path that can drop later turns. The keeper at the end
 * offers these operations to `tellKeepers`, so that marks follow a session to another id.
 */
import { join } from "node:path";
import {
  type Chapter,
  type ChapterAddress,
  cleanChapterTitle,
  inReadingOrder,
  isSameChapter,
  isTurnIndex,
  MAX_CHAPTERS_PER_SESSION,
  readChapters,
} from "../../../shared/sessions/chapters.ts";
import { asRecord, type JsonRecord } from "../../../shared/text/json-values.ts";
import { storeRoot } from "../../state/state-directory.ts";
import type { SessionKeeper } from "./session-keeper.ts";
import {
  changeSessionRecords,
  handOnRecord,
  isRecordKey,
  readSessionRecords,
  UNCHANGED,
} from "./session-records.ts";

const chaptersFile = () => join(storeRoot(), "session-chapters.json");

export function readSessionChapters(sessionId: string): Chapter[] {
  return sessionId ? chaptersOf(readSessionRecords(chaptersFile()), sessionId) : [];
}

/** Sets, renames or (with an empty title) removes a mark in the conversation. Null when that was refused. */
export function setSessionChapter(
  sessionId: string,
  { turnIndex, partId }: ChapterAddress,
  rawTitle: string,
  now = Date.now(),
): Chapter[] | null {
  if (!isRecordKey(sessionId) || !isTurnIndex(turnIndex)) return null;
  const address = { turnIndex, ...(partId && { partId }) };
  const title = cleanChapterTitle(rawTitle);
  // Assigned inside the callback, which has finished by the time `changeSessionRecords` answers; a
  // failed write still gives null, not this list.
  let result: Chapter[] = [];
  const saved = changeSessionRecords(chaptersFile(), (records) => {
    const current = chaptersOf(records, sessionId);
    const marked = current.find((chapter) => isSameChapter(chapter, address));
    // Compares by identity, so without a match `marked` is undefined and every chapter stays.
    const others = current.filter((chapter) => chapter !== marked);
    // Only a new mark counts against the limit; a full session can still rename or remove one.
    if (title && !marked && current.length >= MAX_CHAPTERS_PER_SESSION) return false;
    // A renamed mark keeps the time at which it was first set.
    result = title
      ? inReadingOrder([...others, { ...address, title, createdAt: marked?.createdAt || now }])
      : others;
    // Without this, clearing a mark in a session that has no record would rewrite the file for
    // nothing.
    const nothingToRemove = !title && !marked && !Object.hasOwn(records, sessionId);
    if (nothingToRemove) return UNCHANGED;
    const record = withChapters(records[sessionId], result);
    if (record) records[sessionId] = record;
    else delete records[sessionId];
    return true;
  });
  return saved ? result : null;
}

function forgetSessionChapters(sessionId: string): void {
  changeSessionRecords(chaptersFile(), (records) => {
    if (!Object.hasOwn(records, sessionId)) return UNCHANGED;
    delete records[sessionId];
    return true;
  });
}

/** Moves the marks to the session that replaces the source, only those of turns before `keptBefore`. */
export const moveSessionChapters = (sourceId: string, targetId: string, keptBefore?: number) =>
  transferChapters(sourceId, targetId, keptBefore, false);

/** Copies the marks to a second session. */
export const copySessionChapters = (sourceId: string, targetId: string, keptBefore?: number) =>
  transferChapters(sourceId, targetId, keptBefore, true);

function transferChapters(
  sourceId: string,
  targetId: string,
  keptBefore: number | undefined,
  keepSource: boolean,
): boolean {
  // With `keptBefore` 2, the marks of turns 0 and 1 stay and those of turn 2 onwards are dropped.
  const isKept = ({ turnIndex }: Chapter) => keptBefore === undefined || turnIndex < keptBefore;
  return handOnRecord(chaptersFile(), sourceId, targetId, {
    keepSource,
    // When this yields undefined, the target gets no record, but a move still deletes the source.
    carried: (record) => withChapters(record, readChapters(asRecord(record)?.chapters).filter(isKept)),
  });
}

function chaptersOf(records: Readonly<JsonRecord>, sessionId: string): Chapter[] {
  // The own-property check keeps an id such as "constructor" from finding something inherited from
  // the object's prototype.
  return Object.hasOwn(records, sessionId) ? readChapters(asRecord(records[sessionId])?.chapters) : [];
}

/** The session's record with these marks and its other fields; undefined when it would be empty. */
function withChapters(record: unknown, chapters: Chapter[]): JsonRecord | undefined {
  const { chapters: _, ...others } = asRecord(record) ?? {};
  if (chapters.length > 0) return { ...others, chapters };
  return Object.keys(others).length > 0 ? others : undefined;
}

export const chapterKeeper: SessionKeeper = {
  forget: forgetSessionChapters,
  prepare: copySessionChapters,
  move: moveSessionChapters,
  copy: copySessionChapters,
};
