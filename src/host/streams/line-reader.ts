const LINE_FEED = 0x0a;
/** What is shown of a line that is too long. */
const START_BYTES = 512;

/** Cuts a stream of bytes at its line feeds; no character is decoded before its line is complete. */
export class LineReader {
  readonly #maximumBytes: number;
  readonly #mayDrop: (start: string) => boolean;
  /** The line received so far. */
  #pieces: Buffer[] = [];
  #size = 0;
  /** The rest of the line is read and forgotten. */
  #dropping = false;

  /** `mayDrop` is shown the start of a line that is too long, and answers whether the reader can do without it. */
  constructor(maximumBytes: number, mayDrop: (start: string) => boolean = () => false) {
    this.#maximumBytes = maximumBytes;
    this.#mayDrop = mayDrop;
  }

  /**
   * Hands each line that `chunk` completes to `onLine`, which answers whether to go on. False when a line grew
   * too long and is needed: the rest of the chunk is dropped then.
   */
  read(chunk: Buffer, onLine: (line: string) => boolean): boolean {
    let start = 0;
    for (;;) {
      const end = chunk.indexOf(LINE_FEED, start);
      const stop = end < 0 ? chunk.length : end;
      if (!this.#dropping && this.#size + stop - start > this.#maximumBytes) {
        const beginning = Buffer.concat([...this.#pieces.slice(0, 2), chunk.subarray(start, stop)]);
        if (!this.#mayDrop(beginning.toString("utf8", 0, START_BYTES))) return false;
        this.#dropping = true;
        this.#pieces = [];
        this.#size = 0;
      }
      if (end < 0) {
        if (!this.#dropping) this.#keep(chunk.subarray(start));
        return true;
      }
      if (this.#dropping) this.#dropping = false;
      else if (!onLine(this.#complete(chunk, start, end))) return true;
      start = end + 1;
    }
  }

  #keep(piece: Buffer): void {
    if (piece.length === 0) return;
    this.#pieces.push(piece);
    this.#size += piece.length;
  }

  #complete(chunk: Buffer, start: number, end: number): string {
    if (this.#size === 0) return chunk.toString("utf8", start, end);
    const line = Buffer.concat([...this.#pieces, chunk.subarray(start, end)]).toString("utf8");
    this.#pieces = [];
    this.#size = 0;
    return line;
  }
}
