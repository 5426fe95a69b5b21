import { readdirSync, readFileSync, statSync } from "node:fs";
import { join, relative, resolve } from "node:path";
import type { JsonRecord } from "../../../src/shared/text/json-values.ts";
import { type ToolResult, textResult } from "../conversation/records.ts";
import type { CallSurroundings } from "./native-tools.ts";

/** In a working copy of its own ".git" is a file. */
const SKIPPED = new Set([".git", "node_modules"]);
const MAX_WALKED = 100_000;
const MAX_FILES = 500;
const MAX_HITS = 300;
const MAX_SEARCHED_BYTES = 2 * 1024 * 1024;
const MAX_LINE = 500;

export function findFiles(args: JsonRecord, { cwd, signal }: CallSurroundings): ToolResult {
  const base = resolve(cwd, String(args.path ?? "."));
  const pattern = String(args.pattern);
  const matches = globExpression(pattern);
  const found = walk(base, signal).filter((file) => {
    const path = slashed(relative(base, file));
    // A pattern without a folder finds the name anywhere.
    return matches.test(pattern.includes("/") ? path : path.slice(path.lastIndexOf("/") + 1));
  });
  if (found.length === 0) return textResult("No files found.");
  const newest = found
    .map((file) => ({ file, changed: statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0 }))
    .sort((a, b) => b.changed - a.changed || (a.file < b.file ? -1 : 1));
  const lines = newest.slice(0, MAX_FILES).map(({ file }) => slashed(relative(cwd, file)));
  if (found.length > MAX_FILES) lines.push(`[${found.length - MAX_FILES} more files]`);
  return textResult(lines.join("\n"));
}

export function searchText(args: JsonRecord, { cwd, signal }: CallSurroundings): ToolResult {
  const base = resolve(cwd, String(args.path ?? "."));
  const expression = searchExpression(String(args.pattern));
  const files = statSync(base).isDirectory() ? walk(base, signal) : [base];
  const hits: string[] = [];
  for (const file of files) {
    if (hits.length > MAX_HITS || signal.aborted) break;
    if ((statSync(file, { throwIfNoEntry: false })?.size ?? Number.POSITIVE_INFINITY) > MAX_SEARCHED_BYTES)
      continue;
    const text = readFileSync(file, "utf8");
    if (text.includes("\0")) continue;
    text.split("\n").forEach((line, index) => {
      if (expression.test(line.slice(0, 4 * MAX_LINE))) {
        hits.push(`${slashed(relative(cwd, file))}:${index + 1}: ${line.slice(0, MAX_LINE)}`);
      }
    });
  }
  if (hits.length === 0) return textResult("No matches.");
  if (hits.length > MAX_HITS) hits.splice(MAX_HITS, hits.length, "[more matches left out]");
  return textResult(hits.join("\n"));
}

function walk(folder: string, signal: AbortSignal): string[] {
  const files: string[] = [];
  const folders = [folder];
  for (let next = folders.pop(); next !== undefined && !signal.aborted; next = folders.pop()) {
    let entries: import("node:fs").Dirent[];
    try {
      entries = readdirSync(next, { withFileTypes: true });
    } catch (error) {
      // A folder below may be closed to us; the one that was asked for must not be.
      if (next === folder) throw error;
      continue;
    }
    for (const entry of entries) {
      if (SKIPPED.has(entry.name)) continue;
      if (entry.isFile()) files.push(join(next, entry.name));
      else if (entry.isDirectory()) folders.push(join(next, entry.name));
    }
    if (files.length > MAX_WALKED) break;
  }
  return files.sort();
}

function slashed(path: string): string {
  return path.replaceAll("\\", "/");
}

/** `**` crosses folders, `*` and `?` don't, `{a,b}` offers a choice. */
function globExpression(pattern: string): RegExp {
  let depth = 0;
  const source = pattern.replace(/^\.\//, "").replace(/\*\*\/|\*\*|[*?{},]|[.+^$()|[\]\\]/g, (token) => {
    if (token === "{") depth++;
    if (token === "}") depth--;
    const meanings: Record<string, string> = {
      "**/": "(?:.*/)?",
      "**": ".*",
      "*": "[^/]*",
      "?": "[^/]",
      "{": "(?:",
      "}": ")",
      ",": depth > 0 ? "|" : ",",
    };
    return meanings[token] ?? `\\${token}`;
  });
  return new RegExp(`^${source}$`);
}

function searchExpression(pattern: string): RegExp {
  try {
    return new RegExp(pattern);
  } catch {
    return new RegExp(pattern.replace(/[.*+?^${}()|[\]\\]/g, "\\$&"));
  }
}
