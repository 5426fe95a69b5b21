/*
 * Keeps the chapter marks of sessions in one JSON file in the store folder, with a record per
 * session id whose `chapters` field holds the marks. Changes run inside a `changeSessionRecords`
 * callback, which edits the records in place and answers true, false to refuse, or UNCHANGED when
 * there is nothing to write. Marks go back through `storeChapters`, so that other fields of the
 * record survive. `chapterKeeper` offers the forgetting, moving and copying under the
 * `SessionKeeper` type.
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
} from "../../shared/sessions/chapters.ts";
import { asRecord, type JsonRecord } from "../../shared/text/json-values.ts";
import { storeRoot } from "../state/state-directory.ts";
import type { SessionKeeper } from "./session-keeper.ts";
import { changeSessionRecords, isRecordKey, readSessionRecords, UNCHANGED } from "./session-records.ts";

const chaptersFile = () => join(storeRoot(), "session-chapters.json");

export function readSessionChapters(sessionId: string): Chapter[] {
  return sessionId ? chaptersOf(readSessionRecords(chaptersFile()), sessionId) : [];
}

/** Marks a place, renames its mark, or removes it with an empty title. Null when it was refused. */
export function setSessionChapter(
  sessionId: string,
  { turnIndex, partId }: ChapterAddress,
  rawTitle: string,
  now = Date.now(),
): Chapter[] | null {
  if (!isRecordKey(sessionId) || !isTurnIndex(turnIndex)) return null;
  // An empty `partId` is left out, so `{ turnIndex: 3, partId: "" }` is stored as `{ turnIndex: 3
  // }`.
  const address = { turnIndex, ...(partId && { partId }) };
  const title = cleanChapterTitle(rawTitle);
  let result: Chapter[] = [];
  const saved = changeSessionRecords(chaptersFile(), (records) => {
    const current = chaptersOf(records, sessionId);
    const marked = current.find((chapter) => isSameChapter(chapter, address));
    // `marked` is an element of `current`, so comparing by identity is enough; without a mark this
    // keeps the whole list.
    const others = current.filter((chapter) => chapter !== marked);
    // The limit holds for new marks only: in a full list, renaming and removing still work.
    if (title && !marked && current.length >= MAX_CHAPTERS_PER_SESSION) return false;
    // A renamed mark keeps its creation time.
    result = title
      ? inReadingOrder([...others, { ...address, title, createdAt: marked?.createdAt || now }])
      : others;
    const nothingToRemove = !title && !marked && !Object.hasOwn(records, sessionId);
    if (nothingToRemove) return UNCHANGED;
    storeChapters(records, sessionId, asRecord(records[sessionId]) ?? {}, result);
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

/** The new session takes the source's place, with the marks of the turns before `keptBefore`. */
export const moveSessionChapters = (sourceId: string, targetId: string, keptBefore?: number) =>
  transferChapters(sourceId, targetId, keptBefore, false);

/** Both sessions stay. */
export const copySessionChapters = (sourceId: string, targetId: string, keptBefore?: number) =>
  transferChapters(sourceId, targetId, keptBefore, true);

function transferChapters(
  sourceId: string,
  targetId: string,
  keptBefore: number | undefined,
  keepSource: boolean,
): boolean {
  if (!isRecordKey(sourceId) || !isRecordKey(targetId) || sourceId === targetId) return false;
  return changeSessionRecords(chaptersFile(), (records) => {
    if (!Object.hasOwn(records, sourceId)) return UNCHANGED;
    // A target with a record of its own is refused, since its marks would be overwritten.
    if (Object.hasOwn(records, targetId)) return false;
    const source = asRecord(records[sourceId]) ?? {};
    // With `keptBefore` 2, the marks of turns 0 and 1 stay; 0 keeps none, and undefined keeps them
    // all.
    const kept = chaptersOf(records, sourceId).filter(
      (chapter) => keptBefore === undefined || chapter.turnIndex < keptBefore,
    );
    if (!keepSource) delete records[sourceId];
    storeChapters(records, targetId, source, kept);
    return true;
  });
}

/**
 * The own-property check keeps an id such as "constructor" from finding something inherited.
 */
function chaptersOf(records: Readonly<JsonRecord>, sessionId: string): Chapter[] {
  return Object.hasOwn(records, sessionId) ? readChapters(asRecord(records[sessionId])?.chapters) : [];
}

/** Other fields of the session's record stay; a record that would hold nothing goes. */
function storeChapters(
  records: JsonRecord,
  sessionId: string,
  record: JsonRecord,
  chapters: Chapter[],
): void {
  const { chapters: _, ...others } = record;
  if (chapters.length > 0) records[sessionId] = { ...others, chapters };
  else if (Object.keys(others).length > 0) records[sessionId] = others;
  else delete records[sessionId];
}

export const chapterKeeper: SessionKeeper = {
  forget: forgetSessionChapters,
  move: moveSessionChapters,
  copy: copySessionChapters,
};
