/*
 * Cleans, validates and orders the chapters of a conversation. Each stored element is checked by
 * itself, later entries for a place already taken are dropped, and only then is the list sorted
 * and cut.
 */
import { asArray, asRecord, asString } from "../text/json-values.ts";

const MAX_CHAPTER_TITLE_CHARS = 80;
export const MAX_CHAPTERS_PER_SESSION = 50;

/** A place in a conversation that the person marked: a turn, or one part of it. */
export interface Chapter {
  turnIndex: number;
  partId?: string;
  title: string;
  createdAt: number;
}

export type ChapterAddress = Pick<Chapter, "turnIndex" | "partId">;

/**
 * A missing partId equals an empty one; title and time don't count.
 */
export const isSameChapter = (a: ChapterAddress, b: ChapterAddress) =>
  a.turnIndex === b.turnIndex && (a.partId ?? "") === (b.partId ?? "");

/** The first line with content, without Markdown marks. */
export function cleanChapterTitle(raw: string): string {
  const line = raw.split(/\r\n|\r|\n/).find((candidate) => candidate.trim() !== "") ?? "";
  // "## 1. *Plan*" becomes "1. Plan". The last trim removes a space that the cut may leave at the
  // end.
  return line
    .replace(/^[#>\-*\s]+/, "")
    .replace(/[`*_]/g, "")
    .replace(/\s+/g, " ")
    .trim()
    .slice(0, MAX_CHAPTER_TITLE_CHARS)
    .trim();
}

/** The valid entries of a stored list, in reading order and without duplicates. */
export function readChapters(value: unknown): Chapter[] {
  const chapters: Chapter[] = [];
  for (const element of asArray(value) ?? []) {
    const chapter = readChapter(element);
    if (chapter && !chapters.some((known) => isSameChapter(known, chapter))) chapters.push(chapter);
  }
  // Sorting first makes the cut drop the chapters furthest down the conversation.
  return inReadingOrder(chapters).slice(0, MAX_CHAPTERS_PER_SESSION);
}

export function inReadingOrder(chapters: Chapter[]): Chapter[] {
  // Within a turn, the chapter without a part comes first; those of parts follow by creation time.
  return chapters.toSorted(
    (a, b) =>
      a.turnIndex - b.turnIndex ||
      Number(a.partId !== undefined) - Number(b.partId !== undefined) ||
      a.createdAt - b.createdAt,
  );
}

function readChapter(value: unknown): Chapter | undefined {
  const record = asRecord(value);
  const title = cleanChapterTitle(asString(record?.title) ?? "");
  // A title of marks alone, such as "---", is empty by now and drops the entry.
  if (!record || !isTurnIndex(record.turnIndex) || !title) return undefined;
  const partId = asString(record.partId);
  const { createdAt } = record;
  return {
    turnIndex: record.turnIndex,
    ...(partId && { partId }),
    title,
    createdAt: typeof createdAt === "number" && createdAt > 0 ? createdAt : 0,
  };
}

export function isTurnIndex(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) >= 0;
}
