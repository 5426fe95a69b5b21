import { closeSync, openSync, readSync } from "node:fs";
import { setImmediate as otherWork } from "node:timers/promises";

const CHUNK_BYTES = 256 * 1024;
const LINE_FEED = 10;
/** How long the process may be kept from its other work. */
const MAX_STRETCH_MS = 8;

/**
 * Gets a line as the part of `bytes` from `start` to `end`, valid only during the call, and the line's place in the
 * file. Answers whether to go on.
 */
type LineVisitor = (bytes: Buffer, start: number, end: number, offset: number) => boolean;

/** Reads files line by line, one file at a time, and never holds more of one than its longest line. */
export class FileLineReader {
  // Kept from file to file: fresh memory costs more than reading into it.
  #buffer = Buffer.allocUnsafeSlow(CHUNK_BYTES);
  #stretchStart = performance.now();

  /** Shows the lines of a file to `visit` until it answers false. Lines over `longest` bytes are left out. */
  async read(file: string, visit: LineVisitor, longest = Number.POSITIVE_INFINITY): Promise<void> {
    // Read in short blocking steps: handing each one to another thread takes longer than the step itself.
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

/** Finds the same thing line after line without passing over the same bytes twice. */
export class NextOccurrence {
  readonly #needle: Buffer;
  #bytes: Buffer | undefined;
  #at = 0;

  constructor(needle: Buffer) {
    this.#needle = needle;
  }

  /** The first occurrence at or after `start`, or infinity. */
  from(bytes: Buffer, start: number): number {
    if (bytes !== this.#bytes || this.#at < start) {
      const found = bytes.indexOf(this.#needle, start);
      this.#at = found < 0 ? Number.POSITIVE_INFINITY : found;
      this.#bytes = bytes;
    }
    return this.#at;
  }
}
