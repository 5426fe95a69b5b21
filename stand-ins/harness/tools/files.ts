import { existsSync, mkdirSync, readdirSync, statSync } from "node:fs";
import { dirname } from "node:path";
import { fileAt } from "../../../src/host/files/path-containment.ts";
import { aroundChange } from "../../../src/host/harness/history/tool-result.ts";
import { sniffImageMime } from "../../../src/host/sessions/attachments/content-sniffer.ts";
import type { JsonRecord } from "../../../src/shared/text/json-values.ts";
import { failedResult, type ToolResult, textResult } from "../conversation/records.ts";
import type { CallSurroundings } from "./native-tools.ts";
import { asText, digestOf, readBytes, readTextFile, type TextFile, writeTextFile } from "./text-file.ts";

const MAX_LINES = 2000;
const MAX_CHARACTERS = 60_000;
/** Where a passage is too long, this much of each line is shown: notebooks have whole pictures in single lines. */
const MAX_LINE_CHARACTERS = 4000;
const MAX_IMAGE_BYTES = 3 * 1024 * 1024;
/** Up to this size, the result of a change contains the complete texts; beyond it only the part that is shown. */
const MAX_SNAPSHOT_CHARACTERS = 512 * 1024;

export function readFileText(args: JsonRecord, { cwd, images }: CallSurroundings): ToolResult {
  const file = fileAt(String(args.path), cwd);
  if (statSync(file).isDirectory()) {
    const entries = readdirSync(file, { withFileTypes: true });
    const names = entries.map((entry) => entry.name + (entry.isDirectory() ? "/" : ""));
    return textResult(passageOf(names.join("\n"), args).shown);
  }
  const bytes = readBytes(file);
  const mimeType = sniffImageMime(bytes);
  if (mimeType && !images) {
    return failedResult("This is a picture, which you can't see: say so if the task depends on it.");
  }
  if (mimeType && bytes.length > MAX_IMAGE_BYTES) {
    return failedResult("You can look at pictures of up to 3 MB: make a smaller copy with a command.");
  }
  if (mimeType) return { content: [{ type: "image", data: bytes.toString("base64"), mimeType }] };
  const { shown, lines } = passageOf(asText(bytes).text, args);
  return textResult(shown, { resolvedPath: file, digest: digestOf(bytes), lines });
}

interface Passage {
  shown: string;
  /** The first and the last line that are shown whole, and the number of lines in the file. */
  lines: [number, number, number];
}

/** The requested lines, as many as an answer may contain, with a note on how to continue. */
function passageOf(text: string, args: JsonRecord): Passage {
  const lines = text.split(/\r?\n/);
  if (text.endsWith("\n")) lines.pop();
  const first = Number(args.offset ?? 1) - 1;
  const wanted = lines.slice(first, first + Math.min(Number(args.limit ?? MAX_LINES), MAX_LINES));
  const all = lines.length;
  if (first >= all) return { shown: `[The file has ${all} lines.]`, lines: [all + 1, all, all] };
  let shown = wanted.join("\n");
  let last = first + wanted.length;
  let whole = last;
  if (shown.length > MAX_CHARACTERS && wanted.length > 1) {
    const cut = wanted.findIndex((line) => line.length > MAX_LINE_CHARACTERS);
    if (cut >= 0) whole = first + cut;
    shown = wanted.map(beginningOf).join("\n");
  }
  if (shown.length > MAX_CHARACTERS) {
    const end = shown.lastIndexOf("\n", MAX_CHARACTERS);
    if (end < 0) {
      const rest = `[Line ${first + 1} has ${wanted[0]?.length} characters: cut a part out with a command.]`;
      return { shown: `${shown.slice(0, MAX_CHARACTERS)}\n\n${rest}`, lines: [first + 1, first + 1, all] };
    }
    shown = shown.slice(0, end);
    last = first + shown.split("\n").length;
  }
  const rest = all - last;
  if (rest > 0) shown += `\n\n[${rest} more lines; go on with offset ${last + 1}]`;
  return { shown, lines: [first + 1, Math.min(last, whole), all] };
}

function beginningOf(line: string): string {
  const rest = line.length - MAX_LINE_CHARACTERS;
  if (rest <= 0) return line;
  return `${line.slice(0, MAX_LINE_CHARACTERS)}[${rest} more characters: read this line with limit 1]`;
}

export function writeFileText(args: JsonRecord, { cwd, knows }: CallSurroundings): ToolResult {
  const path = String(args.path);
  const file = fileAt(path, cwd);
  const before = existsSync(file) ? readTextFile(file) : undefined;
  // The person may have changed the file since the model last read it, and these changes would be lost.
  if (before && before.text !== "" && !knows(file, digestOf(before.bytes))) {
    return failedResult(
      `You haven't read all of ${path} as it is now: read it, then change what is to change.`,
    );
  }
  const given = String(args.content);
  const after = before && before.text !== "" ? inFormOf(before.text, given) : given;
  mkdirSync(dirname(file), { recursive: true });
  const digest = writeTextFile(file, after, before);
  const done = before ? "Replaced" : "Created";
  const lines = after === "" ? 0 : after.replace(/\n$/, "").split("\n").length;
  return textResult(`${done} ${path} (${lines} lines).`, {
    path,
    resolvedPath: file,
    op: before ? "update" : "create",
    digest,
    ...snapshot(before?.text ?? "", after),
  });
}

export function editFile(args: JsonRecord, { cwd, knows }: CallSurroundings): ToolResult {
  const path = String(args.path);
  const file = fileAt(path, cwd);
  const [oldText, newText] = [String(args.old_text), String(args.new_text)];
  if (oldText === "") return failedResult("old_text is empty: use write for a whole file.");
  if (oldText === newText) return failedResult("new_text is the same as old_text: nothing would change.");
  const before = readTextFile(file);
  const { after, places } = replaced(before, oldText, newText);
  if (places === 0)
    return failedResult(`old_text does not stand in ${path}${similarPlace(before.text, oldText)}.`);
  if (places > 1 && args.all !== true) {
    return failedResult(`old_text stands ${places} times in ${path}: add lines around it, or set all.`);
  }
  const digest = writeTextFile(file, after, before);
  return textResult(`Changed ${path} in ${places} ${places === 1 ? "place" : "places"}.`, {
    path,
    resolvedPath: file,
    op: "update",
    // If the person has changed the file meanwhile, the model still doesn't know all of it.
    ...(knows(file, digestOf(before.bytes)) ? { digest } : {}),
    ...snapshot(before.text, after),
  });
}

const literally = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&");

/** Models often change white space, quotes and dashes as they copy: tells where the passage stands with others. */
function similarPlace(text: string, passage: string): string {
  const plain = (one: string) => one.replace(/[“”„]/g, '"').replace(/[‘’]/g, "'").replace(/[–—]/g, "-");
  const words = plain(passage).trim().split(/\s+/).map(literally);
  const place = words[0] ? plain(text).search(new RegExp(words.join("\\s+"))) : -1;
  if (place < 0) return "";
  const line = text.slice(0, place).split("\n").length;
  return ` as you wrote it. From line ${line} it stands there with other white space, quotes or dashes: copy these exactly`;
}

/** Replaces a passage whatever its line ends, since models write line feeds. The file keeps its own. */
function replaced({ text }: TextFile, oldText: string, newText: string) {
  const literal = literally(oldText).replace(/\r?\n/g, "\\r?\\n");
  let places = 0;
  const after = text.replace(new RegExp(literal, "g"), (passage) => {
    places++;
    return withLineEnds(newText, /\r?\n/.exec(passage)?.[0] ?? lineEndOf(text));
  });
  return { after, places };
}

/** A new text with the line ends of the old one, also at its end. */
function inFormOf(before: string, text: string): string {
  const lines = withLineEnds(text, lineEndOf(before));
  if (before.endsWith("\n") === lines.endsWith("\n") || text === "") return lines;
  if (before.endsWith("\n")) return lines + lineEndOf(before);
  const without = lines.replace(/\r?\n$/, "");
  // If nothing else differs, the model wants to add the line end.
  return without === before ? lines : without;
}

/** The one that most lines have: a single line from elsewhere must not change all others. */
function lineEndOf(text: string): string {
  const count = (end: string) => text.split(end).length - 1;
  return 2 * count("\r\n") > count("\n") ? "\r\n" : "\n";
}
const withLineEnds = (text: string, end: string) => text.replace(/\r?\n/g, () => end);

function snapshot(before: string, after: string): JsonRecord {
  const isShort = (texts: { before: string; after: string }) =>
    texts.before.length + texts.after.length <= MAX_SNAPSHOT_CHARACTERS;
  if (isShort({ before, after })) return { oldText: before, newText: after };
  const { firstLine, ...part } = aroundChange(before, after);
  return isShort(part) ? { oldText: part.before, newText: part.after, firstLine } : { snapshotsPruned: true };
}
