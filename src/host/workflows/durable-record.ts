import { createHash, randomUUID } from "node:crypto";
import { closeSync, fsyncSync, linkSync, openSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { asRecord } from "../../shared/text/json-values.ts";
import { readSubagentText } from "../subagents/storage.ts";

/** For the checksum around a record. */
const ENVELOPE_BYTES = 1024;

/** Stores a value so that a later read notices every change of it. */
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

/** On disk for good once this returns, whole or not at all. With `once` an existing file is a failure. */
export function durableWriteText(file: string, text: string, once = false): void {
  const folder = dirname(file);
  const temporary = join(folder, `.${basename(file)}.${process.pid}.${randomUUID()}.tmp`);
  try {
    const descriptor = openSync(temporary, "wx", 0o600);
    try {
      writeFileSync(descriptor, text);
      fsyncSync(descriptor);
    } finally {
      closeSync(descriptor);
    }
    if (once) linkSync(temporary, file);
    else renameSync(temporary, file);
    if (process.platform !== "win32") flushFolder(folder);
  } finally {
    rmSync(temporary, { force: true });
  }
}

/** The digest of a value's JSON text, members in their own order. */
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
