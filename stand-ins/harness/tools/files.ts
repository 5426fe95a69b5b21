import { createHash } from "node:crypto";
import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { dirname, extname, resolve } from "node:path";
import type { JsonRecord } from "../../../src/shared/text/json-values.ts";
import { failedResult, type ToolResult, textResult } from "../conversation/records.ts";
import type { CallSurroundings } from "./native-tools.ts";

const MAX_LINES = 2000;
const MAX_CHARACTERS = 60_000;
const MAX_FILE_BYTES = 32 * 1024 * 1024;
const MAX_IMAGE_BYTES = 3 * 1024 * 1024;
/** Whole texts up to this size travel with a change, so that it can be shown. */
const MAX_SNAPSHOT_CHARACTERS = 512 * 1024;
const IMAGES: Record<string, string> = {
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".webp": "image/webp",
  ".gif": "image/gif",
};

export function readFileText(args: JsonRecord, { cwd, images, seen }: CallSurroundings): ToolResult {
  const file = resolve(cwd, String(args.path));
  const status = statSync(file);
  if (status.isDirectory()) {
    const entries = readdirSync(file, { withFileTypes: true });
    return textResult(entries.map((entry) => entry.name + (entry.isDirectory() ? "/" : "")).join("\n"));
  }
  const mimeType = IMAGES[extname(file).toLowerCase()];
  if (mimeType && images && status.size <= MAX_IMAGE_BYTES) {
    return { content: [{ type: "image", data: readFileSync(file).toString("base64"), mimeType }] };
  }
  const text = readText(file);
  seen.set(file, digestOf(text));
  const lines = text.split("\n");
  if (text.endsWith("\n")) lines.pop();
  const first = Number(args.offset ?? 1) - 1;
  const wanted = lines.slice(first, first + Math.min(Number(args.limit ?? MAX_LINES), MAX_LINES));
  if (first >= lines.length) return textResult(`[The file has ${lines.length} lines.]`);
  let shown = wanted.join("\n");
  let last = first + wanted.length;
  if (shown.length > MAX_CHARACTERS) {
    const end = shown.lastIndexOf("\n", MAX_CHARACTERS);
    if (end < 0) {
      const rest = `[Line ${first + 1} has ${wanted[0]?.length} characters: cut a part out with a command.]`;
      return textResult(`${shown.slice(0, MAX_CHARACTERS)}\n\n${rest}`);
    }
    shown = shown.slice(0, end);
    last = first + shown.split("\n").length;
  }
  const rest = lines.length - last;
  return textResult(rest > 0 ? `${shown}\n\n[${rest} more lines; go on with offset ${last + 1}]` : shown);
}

export function writeFileText(args: JsonRecord, { cwd, seen }: CallSurroundings): ToolResult {
  const path = String(args.path);
  const file = resolve(cwd, path);
  const exists = statSync(file, { throwIfNoEntry: false })?.isFile() ?? false;
  const before = exists ? readText(file, true) : "";
  // A person works in the same folder; what they saved since is in no snapshot.
  if (exists && seen.has(file) && seen.get(file) !== digestOf(before)) {
    return failedResult(
      `${path} has changed since you read it: read it again, then change what is to change.`,
    );
  }
  const after = String(args.content);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, after);
  seen.set(file, digestOf(after));
  const done = exists ? "Replaced" : "Created";
  const lines = after === "" ? 0 : after.replace(/\n$/, "").split("\n").length;
  return textResult(`${done} ${path} (${lines} lines).`, {
    path,
    resolvedPath: file,
    op: exists ? "update" : "create",
    ...snapshot(before, after),
  });
}

export function editFile(args: JsonRecord, { cwd, seen }: CallSurroundings): ToolResult {
  const path = String(args.path);
  const file = resolve(cwd, path);
  const [oldText, newText] = [String(args.old_text), String(args.new_text)];
  if (oldText === "") return failedResult("old_text is empty: use write for a whole file.");
  const before = readText(file);
  const parts = before.split(oldText);
  const places = parts.length - 1;
  if (places === 0) return failedResult(`old_text does not stand in ${path}.`);
  if (places > 1 && args.all !== true) {
    return failedResult(`old_text stands ${places} times in ${path}: add lines around it, or set all.`);
  }
  const after = parts.join(newText);
  writeFileSync(file, after);
  if (seen.get(file) === digestOf(before)) seen.set(file, digestOf(after));
  return textResult(`Changed ${path} in ${places} ${places === 1 ? "place" : "places"}.`, {
    path,
    resolvedPath: file,
    op: "update",
    ...snapshot(before, after),
  });
}

function digestOf(text: string): string {
  return createHash("sha256").update(text).digest("base64");
}

function snapshot(before: string, after: string): JsonRecord {
  if (before.length + after.length > MAX_SNAPSHOT_CHARACTERS) return { snapshotsPruned: true };
  return { oldText: before, newText: after };
}

function readText(file: string, replacing = false): string {
  if (statSync(file).size > MAX_FILE_BYTES) {
    if (replacing) return "";
    throw new Error("The file is too large.");
  }
  const bytes = readFileSync(file);
  if (!replacing && bytes.subarray(0, 8192).includes(0)) throw new Error("The file is no text.");
  return bytes.toString("utf8");
}
