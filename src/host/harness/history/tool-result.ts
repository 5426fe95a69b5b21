import { changesFiles } from "../../../shared/activity-texts/tool-texts.ts";
import { INTERACTION_LIMITS } from "../../../shared/interactions/interaction-requests.ts";
import { asArray, asNumber, asRecord, asString, type JsonRecord } from "../../../shared/text/json-values.ts";
import { capDetail, MAX_DETAIL_CONTENT, truncate } from "../../../shared/text/output-caps.ts";
import { boundedUtf8Size } from "../../../shared/text/utf8-size.ts";
import type { ToolDiffDetail } from "../../../shared/timeline/timeline-item.ts";

/** For both sides of a diff together. */
const OMP_TOOL_DIFF_DETAIL_BYTES = 524_288;
/** How many unchanged characters stay at each side of a change in a long file. */
const SURROUNDINGS = 8000;

/** The text of a tool's result, cut to the length that the page shows. */
export function toolOutput(result: unknown): string {
  return truncate(partTexts(asRecord(result)?.content));
}

/** The plain text of a message. */
export function contentText(content: unknown): string {
  return asString(content) ?? partTexts(content);
}

function partTexts(content: unknown): string {
  const parts = asArray(content)?.map(asRecord) ?? [];
  return parts.flatMap((part) => (part?.type === "text" ? (asString(part.text) ?? []) : [])).join("\n");
}

/** The change made by an editing tool: the first of its files whose texts are known and not too long. */
export function toolDiffDetail(toolName: string, result: unknown): ToolDiffDetail | null {
  const details = asRecord(asRecord(result)?.details);
  if (!details || !changesFiles(toolName)) return null;
  const path = asString(details.path) ?? asString(details.resolvedPath);
  const files = asArray(details.perFileResults) ?? [];
  for (const snapshot of files.length > 0 ? files : [details]) {
    const detail = snapshotDetail(asRecord(snapshot), path);
    if (detail) return detail;
  }
  return null;
}

/** The texts of a file before and after an edit, if its result holds both. */
export function editedTexts(snapshot: JsonRecord | null): { before: string; after: string } | null {
  if (!snapshot || snapshot.isError === true || snapshot.snapshotsPruned === true) return null;
  const { op, oldText, newText } = snapshot;
  const before = oldText ?? (op === "create" && typeof newText === "string" ? "" : undefined);
  const after = newText ?? (op === "delete" && typeof oldText === "string" ? "" : undefined);
  return typeof before === "string" && typeof after === "string" ? { before, after } : null;
}

function snapshotDetail(snapshot: JsonRecord | null, fallbackPath: string | null): ToolDiffDetail | null {
  const texts = editedTexts(snapshot);
  if (!snapshot || !texts) return null;
  const { firstLine, ...part } = aroundChange(texts.before, texts.after, asNumber(snapshot.firstLine) ?? 1);
  const omitted = Math.max(part.before.length, part.after.length) - MAX_DETAIL_CONTENT;
  const sides = { ...part, before: capDetail(part.before, omitted), after: capDetail(part.after, omitted) };
  const size = boundedUtf8Size(sides.before, OMP_TOOL_DIFF_DETAIL_BYTES);
  if (size === null || boundedUtf8Size(sides.after, OMP_TOOL_DIFF_DETAIL_BYTES - size) === null) return null;
  const path = asString(snapshot.path) ?? fallbackPath;
  const isShown = path !== null && boundedUtf8Size(path, INTERACTION_LIMITS.resourceBytes) !== null;
  return { ...(isShown && { path }), ...(firstLine > 1 && { firstLine }), ...sides };
}

/**
 * Of a long file only whole lines around the change, since cutting at the end would mostly lose the change. `firstLine`
 * is the number of the texts' first line, if they are a part of the file already.
 */
export function aroundChange(before: string, after: string, firstLine = 1) {
  if (Math.max(before.length, after.length) <= MAX_DETAIL_CONTENT) return { firstLine, before, after };
  const shorter = Math.min(before.length, after.length);
  let same = 0;
  while (same < shorter && before[same] === after[same]) same++;
  let sameAtEnd = 0;
  while (sameAtEnd < shorter - same && before.at(-1 - sameAtEnd) === after.at(-1 - sameAtEnd)) sameAtEnd++;

  // A line around the change may be as long as a whole picture, so only those that fit are taken.
  const lineStart = same === 0 ? 0 : before.lastIndexOf("\n", same - 1) + 1;
  const fitting = before.indexOf("\n", same - SURROUNDINGS) + 1;
  const start = same <= SURROUNDINGS ? 0 : Math.min(lineStart, fitting || lineStart);
  const changeEnd = before.length - sameAtEnd;
  const lastFitting = before.lastIndexOf("\n", changeEnd + SURROUNDINGS);
  const isNearEnd = sameAtEnd <= SURROUNDINGS;
  const end = isNearEnd ? -1 : lastFitting < changeEnd ? before.indexOf("\n", changeEnd) : lastFitting;
  const omittedAtEnd = end === -1 ? 0 : before.length - end;
  return {
    firstLine: firstLine + before.slice(0, start).split("\n").length - 1,
    before: before.slice(start, before.length - omittedAtEnd),
    after: after.slice(start, after.length - omittedAtEnd),
  };
}
