import { IncomingBytes } from "./incoming-bytes.ts";

const LINE_FEED = 0x0a;
/** A line up to this length that lies within one chunk is decoded from it directly, which is three times as fast. */
const SHORT_BYTES = 4096;
/** How much of a line that is too long is passed to `mayDrop`. */
const START_BYTES = 512;

/** Splits a stream of bytes at its line feeds. A line is decoded only once it is complete. */
export class LineReader {
  /** The part of the current line that has arrived. */
  readonly #line: IncomingBytes;
  readonly #shortBytes: number;
  readonly #mayDrop: (start: string) => boolean;
  /** Whether the rest of the current line is being skipped. */
  #dropping = false;

  /** `mayDrop` gets the start of a line that is too long, and answers whether that line may be skipped. */
  constructor(maximumBytes: number, mayDrop: (start: string) => boolean = () => false) {
    this.#line = new IncomingBytes(maximumBytes);
    this.#shortBytes = Math.min(SHORT_BYTES, maximumBytes);
    this.#mayDrop = mayDrop;
  }

  /**
   * Passes each line that `chunk` completes to `onLine`, with the position of the next line in the chunk. `onLine`
   * returns whether to go on. False when a needed line is too long. In both cases the rest of the chunk is dropped.
   */
  read(chunk: Buffer, onLine: (line: string, next: number) => boolean): boolean {
    let start = 0;
    for (;;) {
      const end = chunk.indexOf(LINE_FEED, start);
      if (end >= 0 && end - start <= this.#shortBytes && this.#line.size === 0 && !this.#dropping) {
        if (!onLine(chunk.toString("utf8", start, end), end + 1)) return true;
        start = end + 1;
        continue;
      }
      if (!this.#dropping && !this.#line.add(chunk.subarray(start, end < 0 ? chunk.length : end))) {
        if (!this.#mayDrop(this.#line.take(START_BYTES).toString())) return false;
        this.#dropping = true;
      }
      if (end < 0) return true;
      if (this.#dropping) this.#dropping = false;
      else if (!onLine(this.#line.take().toString(), end + 1)) return true;
      start = end + 1;
    }
  }
}
