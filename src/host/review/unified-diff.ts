/** One hunk of a diff, with its place in the earlier and in the later text. */
interface PatchHunk {
  /** Counted from 1. If the hunk adds no lines: the line before the removed ones. */
  afterStart: number;
  before: string[];
  after: string[];
  file?: string;
}

const HUNK_HEADER = /^@@ -\d+(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/;
const GIT_HEADER = /^diff --git a\/.+? b\/(.+)$/;
const NEW_FILE_HEADER = /^\+\+\+ (?:b\/)?(.+)/;

export function parseHunks(diff: string): PatchHunk[] {
  const hunks: PatchHunk[] = [];
  let file = "";
  let hunk: PatchHunk | undefined;
  let [oldLeft, newLeft] = [0, 0];
  for (const line of diff.split("\n")) {
    const [header, oldCount = "1", start, newCount = "1"] = HUNK_HEADER.exec(line) ?? [];
    if (header !== undefined) {
      hunk = { afterStart: Number(start), before: [], after: [], ...(file && { file }) };
      hunks.push(hunk);
      [oldLeft, newLeft] = [Number(oldCount), Number(newCount)];
    } else if (!hunk) {
      file = GIT_HEADER.exec(line)?.[1] ?? NEW_FILE_HEADER.exec(line)?.[1]?.split("\t")[0]?.trim() ?? file;
    } else if (!line.startsWith("\\")) {
      const marker = line[0] ?? " ";
      const isOld = marker === "-" || marker === " ";
      const isNew = marker === "+" || marker === " ";
      if ((!isOld && !isNew) || (isOld && oldLeft === 0) || (isNew && newLeft === 0)) {
        hunk = undefined;
        continue;
      }
      if (isOld) hunk.before.push(line.slice(1));
      if (isNew) hunk.after.push(line.slice(1));
      oldLeft -= Number(isOld);
      newLeft -= Number(isNew);
    }
    if (oldLeft === 0 && newLeft === 0) hunk = undefined;
  }
  return hunks.filter(({ before, after }) => before.length + after.length > 0);
}

/** The hunks for the file. If the diff has only one file, all are, whatever name it uses. */
export function hunksFor(hunks: readonly PatchHunk[], path: string): readonly PatchHunk[] {
  if (new Set(hunks.flatMap(({ file }) => file ?? [])).size < 2) return hunks;
  const wanted = path.replaceAll("\\", "/");
  const named = hunks.map((hunk) => ({ hunk, file: hunk.file?.replaceAll("\\", "/").replace(/^\.\//, "") }));
  const lastPart = (name: string | undefined) => name?.split("/").at(-1);
  const exact = named.filter(({ file }) => file && (file === wanted || wanted.endsWith(`/${file}`)));
  const found = exact.length > 0 ? exact : named.filter(({ file }) => lastPart(file) === lastPart(wanted));
  return found.map(({ hunk }) => hunk);
}

/** The text before the diff, or undefined when the later text does not match it. */
export function reconstructFromAfter(path: string, diff: string, later: string): string | undefined {
  const hunks = hunksFor(parseHunks(diff), path);
  if (hunks.length === 0) return undefined;
  const text = later.replaceAll("\r\n", "\n");
  const endsLine = text.endsWith("\n");
  const lines = text === "" ? [] : (endsLine ? text.slice(0, -1) : text).split("\n");
  for (const { afterStart, before, after } of hunks.toReversed()) {
    const position = after.length === 0 ? afterStart : Math.max(0, afterStart - 1);
    const fits = position + after.length <= lines.length;
    if (!fits || after.some((line, index) => lines[position + index] !== line)) return undefined;
    // Inserted in pieces, since a function takes fewer arguments than a long hunk has lines.
    lines.splice(position, after.length);
    const rest = lines.splice(position);
    for (const line of before) lines.push(line);
    for (const line of rest) lines.push(line);
  }
  if (lines.length === 0) return "";
  return lines.join("\n") + (endsLine || text === "" ? "\n" : "");
}
