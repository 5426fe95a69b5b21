import type { ChangedLine } from "../../text/change.ts";

/** A patch of one file, ready to be drawn. */
interface FilePatch {
  lines: readonly ChangedLine[];
  /** The lines of both sides that the patch shows, one below the other. */
  before: string;
  after: string;
  /** Where a line stands in them. */
  place: ReadonlyMap<ChangedLine, number>;
  /** Git shows no lines of it. */
  isBinary: boolean;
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
    // Another file: what follows looks like changed lines.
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
  return {
    lines,
    before: before.join("\n"),
    after: after.join("\n"),
    place,
    isBinary: /^Binary files /m.test(patch),
  };
}
