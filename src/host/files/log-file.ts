import { closeSync, fstatSync, ftruncateSync, openSync, readSync, type Stats, writeSync } from "node:fs";
import { flushFile } from "./private-file.ts";

const LINE_FEED = 10;

/**
 * Adds lines to a log, all of them or none, and answers the file's state before and after. Other programs may add
 * lines too.
 */
export function appendLines(file: string, text: string): { before: Stats; after: Stats } {
  const descriptor = openSync(file, "a+", 0o600);
  try {
    const before = fstatSync(descriptor);
    // If the last line was cut off, begin a new one.
    const bytes = Buffer.from(endsInLineFeed(descriptor, before.size) ? text : `\n${text}`);
    let written = 0;
    try {
      while (written < bytes.length) written += writeSync(descriptor, bytes, written);
    } catch (error) {
      if (fstatSync(descriptor).size === before.size + written) ftruncateSync(descriptor, before.size);
      throw error;
    }
    flushFile(file);
    return { before, after: fstatSync(descriptor) };
  } finally {
    closeSync(descriptor);
  }
}

function endsInLineFeed(descriptor: number, size: number): boolean {
  if (size === 0) return true;
  const last = Buffer.alloc(1);
  readSync(descriptor, last, 0, 1, size - 1);
  return last[0] === LINE_FEED;
}
