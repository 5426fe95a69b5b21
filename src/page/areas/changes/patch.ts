import type { ChangedLine } from "../../text/change.ts";

/** A patch of one file, prepared for display. */
interface FilePatch {
  lines: readonly ChangedLine[];
  /** All lines of each side that the patch contains. */
  before: string;
  after: string;
  /** The index of each line in `before` or `after`. */
  place: ReadonlyMap<ChangedLine, number>;
  /** A binary file, for which git shows no lines. */
  isBinary: boolean;
  /** A new or deleted file in which there is nothing. */
  isEmpty: boolean;
}

const HUNK = /^@@ -(\d+)(?:,\d+)? \+(\d+)(?:,\d+)? @@/;

export function readPatch(patch: string): FilePatch {
  const lines: ChangedLine[] = [];
  const place = new Map<ChangedLine, number>();
  const [before, after]: [string[], string[]] = [[], []];
  let [oldNumber, newNumber] = [0, 0];
  let isInHunk = false;
  for (const line of patch.split("\n")) {
    const [header, oldStart, newStart] = HUNK.exec(line) ?? [];
    if (header !== undefined) {
      if (lines.length > 0) lines.push({ kind: "gap", number: 0, text: "" });
      isInHunk = true;
      [oldNumber, newNumber] = [Number(oldStart), Number(newStart)];
      continue;
    }
    // Another file begins here, and its header looks like changed lines.
    if (line.startsWith("diff --git ")) isInHunk = false;
    const kind = ({ "+": "added", "-": "removed", " ": "same" } as const)[line[0] ?? ""];
    if (!isInHunk || !kind) continue;
    const text = line.slice(1);
    const changed: ChangedLine = { kind, number: kind === "removed" ? oldNumber : newNumber, text };
    lines.push(changed);
    place.set(changed, (kind === "removed" ? before : after).length);
    if (kind !== "added") before.push(text);
    if (kind !== "removed") after.push(text);
    oldNumber += Number(kind !== "added");
    newNumber += Number(kind !== "removed");
  }
  const isBinary = /^Binary files /m.test(patch);
  return {
    lines,
    before: before.join("\n"),
    after: after.join("\n"),
    place,
    isBinary,
    isEmpty: lines.length === 0 && !isBinary && /^(?:new|deleted) file mode /m.test(patch),
  };
}
