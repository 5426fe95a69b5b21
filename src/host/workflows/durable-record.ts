import { createHash } from "node:crypto";
import { closeSync, fsyncSync, linkSync, openSync, rmSync } from "node:fs";
import { basename, dirname } from "node:path";
import { asRecord } from "../../shared/text/json-values.ts";
import { temporaryFor, writePrivateFile } from "../files/private-file.ts";
import { readSubagentText } from "../subagents/storage.ts";

/** Room for the checksum that is stored with a record. */
const ENVELOPE_BYTES = 1024;

/** Stores a value with a checksum, so that reading it detects any change. */
export function durableWrite(file: string, value: unknown, maxBytes: number): void {
  const text = `${JSON.stringify({ checksum: jsonDigest(value), value })}\n`;
  if (Buffer.byteLength(text) > maxBytes + ENVELOPE_BYTES) {
    throw new Error("Workflow record exceeds its size limit.");
  }
  durableWriteText(file, text);
}

export function durableRead(file: string, maxBytes: number): unknown {
  const name = basename(file);
  let stored: unknown;
  try {
    stored = JSON.parse(readSubagentText(file, maxBytes + ENVELOPE_BYTES));
  } catch (error) {
    if (error instanceof SyntaxError) throw new Error(`Corrupt workflow record: ${name}.`);
    throw error;
  }
  const envelope = asRecord(stored);
  if (!envelope) throw new Error("Corrupt workflow record.");
  const { checksum, value } = envelope;
  if (Object.keys(envelope).length !== 2 || value === undefined || checksum !== jsonDigest(value)) {
    throw new Error(`Corrupt workflow checksum: ${name}.`);
  }
  return value;
}

/**
 * Writes the file completely or not at all, and returns once it is safely on disk. With `once` an existing file is an
 * error.
 */
export function durableWriteText(file: string, text: string, once = false): void {
  if (once) {
    const whole = temporaryFor(file);
    try {
      writePrivateFile(whole, text);
      linkSync(whole, file);
    } finally {
      rmSync(whole, { force: true });
    }
  } else writePrivateFile(file, text);
  if (process.platform !== "win32") flushFolder(dirname(file));
}

/** The hash of a value's JSON text, with its members in their present order. */
export const jsonDigest = (value: unknown) =>
  createHash("sha256").update(JSON.stringify(value)).digest("hex");

function flushFolder(folder: string): void {
  const descriptor = openSync(folder, "r");
  try {
    fsyncSync(descriptor);
  } finally {
    closeSync(descriptor);
  }
}
