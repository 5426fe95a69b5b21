import { closeSync, openSync, readSync } from "node:fs";
import { setImmediate as otherWork } from "node:timers/promises";

const CHUNK_BYTES = 256 * 1024;
const LINE_FEED = 10;
/** The longest time for which the process may be blocked. */
const MAX_STRETCH_MS = 8;

/**
 * Gets a line as the range `start` to `end` of `bytes`, valid only during the call, and its offset in the file.
 * Answers whether to continue.
 */
type LineVisitor = (bytes: Buffer, start: number, end: number, offset: number) => boolean;

/** Reads files line by line, one at a time, and never holds more than the longest line in memory. */
export class FileLineReader {
  // Reused for all files, since new memory is slower than reading into old.
  #buffer = Buffer.allocUnsafeSlow(CHUNK_BYTES);
  #stretchStart = performance.now();

  /** Calls `visit` for each line until it answers false. Lines longer than `longest` bytes are skipped. */
  async read(file: string, visit: LineVisitor, longest = Number.POSITIVE_INFINITY): Promise<void> {
    // Short synchronous reads: passing each one to another thread takes longer than the read itself.
    const descriptor = openSync(file, "r");
    try {
      let offset = 0;
      let filled = 0;
      let tooLong = false;
      for (;;) {
        await this.#letOthersWork();
        const bytesRead = readSync(descriptor, this.#buffer, filled, this.#buffer.length - filled, null);
        filled += bytesRead;
        const bytes = this.#buffer.subarray(0, filled);
        let start = 0;
        for (let end = bytes.indexOf(LINE_FEED); end >= 0; end = bytes.indexOf(LINE_FEED, start)) {
          const skipped = tooLong || end - start > longest;
          if (!skipped && !visit(bytes, start, end, offset + start)) return;
          tooLong = false;
          start = end + 1;
        }
        const rest = filled - start;
        if (bytesRead === 0) {
          if (!tooLong && rest > 0 && rest <= longest) visit(bytes, start, filled, offset + start);
          return;
        }
        tooLong ||= rest > longest;
        offset += tooLong ? filled : start;
        filled = tooLong ? 0 : bytes.copy(this.#buffer, 0, start);
        if (filled === this.#buffer.length) this.#buffer = Buffer.concat([this.#buffer], 2 * filled);
      }
    } finally {
      closeSync(descriptor);
    }
  }

  async #letOthersWork(): Promise<void> {
    if (performance.now() - this.#stretchStart < MAX_STRETCH_MS) return;
    await otherWork();
    this.#stretchStart = performance.now();
  }
}

/** Finds a text in one line after another without scanning the same bytes twice. */
export class NextOccurrence {
  readonly #needle: Buffer;
  #bytes: Buffer | undefined;
  #at = 0;

  constructor(needle: Buffer) {
    this.#needle = needle;
  }

  /** The first occurrence at or after `start`, or Infinity. */
  from(bytes: Buffer, start: number): number {
    if (bytes !== this.#bytes || this.#at < start) {
      const found = bytes.indexOf(this.#needle, start);
      this.#at = found < 0 ? Number.POSITIVE_INFINITY : found;
      this.#bytes = bytes;
    }
    return this.#at;
  }
}
