import { createHash } from "node:crypto";
import { statSync } from "node:fs";
import { t } from "../../shared/language/ui-language.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { log } from "../diagnostics/log.ts";
import { readBoundedFile } from "../files/bounded-read.ts";
import { writePrivateFile } from "../files/private-file.ts";
import { withJsonFileLock } from "./file-lock.ts";
import type { JsonReadResult } from "./json-read-result.ts";

export { withJsonFileLock };

export const MAX_JSON_FILE_BYTES = 4_194_304;
/** Keys that no stored record may contain. */
export const FORBIDDEN_JSON_KEYS: readonly string[] = ["__proto__", "prototype", "constructor"];

/**
 * Reads a state file without a lock and checks its content. The value is frozen, since later readers of the unchanged
 * file get the same object: copy it before a change.
 */
export function readJsonResult(file: string, maximumBytes = MAX_JSON_FILE_BYTES): JsonReadResult {
  try {
    const stamp = fileStamp(file);
    const known = recentReads.get(file);
    if (known && known.stamp === stamp.text) return known.result;

    const text = readStateText(file, maximumBytes);
    const result: JsonReadResult = { status: "ok", version: versionOf(text), value: parseState(text) };
    if (stamp.settled) remember(file, stamp.text, result);
    return result;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return { status: "missing" };
    return { status: "corrupt", error: errorMessage(error) };
  }
}

/** The value in a state file, or null when it is missing or can't be used. */
export function readJson(file: string): unknown {
  const read = readJsonResult(file);
  return read.status === "ok" ? read.value : null;
}

/**
 * Replaces a state file whole; false when that fails, and the old file stays. With `expectedVersion` only if the file
 * still has that version, where null means that there is no usable file. Reading, changing and writing have to happen
 * in one `withJsonFileLock`. A frozen value, made of parts that were read or of `asRead`, is what the next read answers.
 */
export function writeJson(
  file: string,
  value: unknown,
  expectedVersion?: string | null,
  maximumBytes = MAX_JSON_FILE_BYTES,
): boolean {
  try {
    const text = stateText(value, maximumBytes);
    return withJsonFileLock(file, () => {
      if (expectedVersion !== undefined && currentJsonVersion(file, maximumBytes) !== expectedVersion)
        return false;
      writePrivateFile(file, text);
      recentReads.delete(file);
      if (Object.isFrozen(value)) rememberWritten(file, text, value);
      return true;
    });
  } catch (error) {
    log("store", "falha ao gravar", file, "-", errorMessage(error));
    return false;
  }
}

/** The value as a read answers it once it is written: checked, frozen, and without what JSON can't hold. */
export const asRead = (value: unknown): unknown => parseState(JSON.stringify(value));

function rememberWritten(file: string, text: string, value: unknown): void {
  try {
    const stamp = fileStamp(file);
    if (stamp.settled) remember(file, stamp.text, { status: "ok", version: versionOf(text), value });
  } catch {
    // It is read when it is needed.
  }
}

function currentJsonVersion(file: string, maximumBytes: number): string | null {
  try {
    const known = recentReads.get(file);
    if (known && known.stamp === fileStamp(file).text) return known.result.version;
    return versionOf(readStateText(file, maximumBytes));
  } catch {
    return null;
  }
}

/** The text of a value; throws when `readJsonResult` would refuse it. */
function stateText(value: unknown, maximumBytes: number): string {
  const json = JSON.stringify(value, null, 2);
  if (json === undefined) throw new TypeError("No JSON value");
  const text = `${json}\n`;
  // No character takes more than three bytes, so most texts need no count.
  if (text.length * 3 > maximumBytes && Buffer.byteLength(text) > maximumBytes) throw sizeError(maximumBytes);
  // Quotes inside texts are always escaped, so this only matches keys.
  const forbidden = /(?<!\\)"(__proto__|prototype|constructor)":/.exec(text)?.[1];
  if (forbidden !== undefined) throw forbiddenKeyError(forbidden);
  return text;
}

function readStateText(file: string, maximumBytes: number): string {
  const bytes = readBoundedFile(file, ({ size }) => {
    if (size > maximumBytes) throw sizeError(maximumBytes);
    return true;
  });
  if (bytes) return bytes.toString("utf8");
  // A file in a project may be a link to a device that can be read without end.
  throw new Error(t("Não é um arquivo comum.", "It is not a regular file."));
}

const versionOf = (text: string) => createHash("sha256").update(text).digest("hex");

function parseState(text: string): unknown {
  // Some editors put a byte order mark at the beginning.
  const root: unknown = JSON.parse(text.replace(/^\uFEFF/, ""));
  const unvisited = [root];
  while (unvisited.length > 0) {
    const value = unvisited.pop();
    if (typeof value !== "object" || value === null) continue;
    if (!Array.isArray(value)) {
      for (const key of Object.keys(value)) {
        if (FORBIDDEN_JSON_KEYS.includes(key)) throw forbiddenKeyError(key);
      }
    }
    for (const part of Object.values(value)) unvisited.push(part);
    Object.freeze(value);
  }
  return root;
}

const sizeError = (maximumBytes: number) =>
  new Error(
    t(
      `Tamanho do JSON excede o limite de ${maximumBytes} bytes.`,
      `JSON size exceeds the ${maximumBytes}-byte limit.`,
    ),
  );

const forbiddenKeyError = (key: string) =>
  new Error(t(`Chave JSON proibida: ${key}.`, `Forbidden JSON key: ${key}.`));

type OkRead = Extract<JsonReadResult, { status: "ok" }>;
/** The last files read, the latest at the end, so that reading an unchanged file again only needs its status. */
const recentReads = new Map<string, { stamp: string; result: OkRead }>();
const MAX_RECENT_READS = 32;

const CLOCK_STEP_MS = 50;
/** Writing so much takes longer than one step of the clock, so large files can be cached at once. */
const LARGE_FILE_BYTES = 1_048_576;

/**
 * Identifies a file's state. A write replaces the file, but file systems reuse inode numbers, and their clocks move
 * in steps: right after a change two states can look the same.
 */
function fileStamp(file: string): { text: string; settled: boolean } {
  const { ino, mtimeNs, mtimeMs, size } = statSync(file, { bigint: true });
  const settled = size >= LARGE_FILE_BYTES || Date.now() - Number(mtimeMs) > CLOCK_STEP_MS;
  return { text: `${ino} ${mtimeNs} ${size}`, settled };
}

function remember(file: string, stamp: string, result: OkRead): void {
  recentReads.delete(file);
  recentReads.set(file, { stamp, result });
  const [oldest = file] = recentReads.keys();
  if (recentReads.size > MAX_RECENT_READS) recentReads.delete(oldest);
}
