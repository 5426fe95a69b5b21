/*
 * Turns the before and after texts of an edit into a flat list of numbered lines with totals of
 * added and removed ones. A line diff supplies the hunks, which are renumbered and joined with gap
 * entries; if the diff gives no result, both texts are listed in full. Results are remembered per
 * detail object.
 */
import { structuredPatch } from "diff";
import type { ToolDiffDetail } from "../../shared/timeline/timeline-item.ts";

export interface ChangedLine {
  kind: "same" | "added" | "removed" | "gap";
  /** The line's present number, or its former one if it was removed; 0 for a gap. */
  number: number;
  text: string;
}

interface Change {
  lines: readonly ChangedLine[];
  added: number;
  removed: number;
}

/** The time limit for a comparison: texts with hardly a common line would take seconds. */
const MAX_MS = 100;
const CONTEXT_LINES = 3;

/**
 * Keyed by the object itself: an equal copy is compared again, while a detail changed in place
 * would keep its old result.
 */
const known = new WeakMap<ToolDiffDetail, Change>();

/** The changed lines of an edit. */
export function changeOf(detail: ToolDiffDetail): Change {
  const change = known.get(detail) ?? compare(detail);
  known.set(detail, change);
  return change;
}

function compare({ before, after, firstLine = 1 }: ToolDiffDetail): Change {
  const patch = structuredPatch("", "", before, after, "", "", { context: CONTEXT_LINES, timeout: MAX_MS });
  // The library returns undefined once the time limit has passed.
  if (!patch) return wholeChange(before, after, firstLine);
  const lines: ChangedLine[] = [];
  for (const [index, hunk] of patch.hunks.entries()) {
    if (index > 0) lines.push({ kind: "gap", number: 0, text: "" });
    let oldNumber = hunk.oldStart + firstLine - 1;
    let newNumber = hunk.newStart + firstLine - 1;
    for (const line of hunk.lines) {
      const text = line.slice(1);
      // The library's remark about a missing final newline starts with a backslash, so it matches
      // no branch.
      if (line.startsWith("-")) lines.push({ kind: "removed", number: oldNumber++, text });
      else if (line.startsWith("+")) lines.push({ kind: "added", number: newNumber++, text });
      else if (line.startsWith(" ")) {
        lines.push({ kind: "same", number: newNumber++, text });
        oldNumber++;
      }
    }
  }
  return counted(lines);
}

function wholeChange(before: string, after: string, firstLine: number): Change {
  const all = (kind: ChangedLine["kind"], text: string) =>
    text.split("\n").map((line, index): ChangedLine => ({ kind, number: index + firstLine, text: line }));
  return counted([...all("removed", before), ...all("added", after)]);
}

function counted(lines: readonly ChangedLine[]): Change {
  const count = (wanted: ChangedLine["kind"]) => lines.filter(({ kind }) => kind === wanted).length;
  return { lines, added: count("added"), removed: count("removed") };
}
