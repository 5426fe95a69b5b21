const LINE_FEED = 0x0a;

/** Cuts a stream of bytes at its line feeds; no character is decoded before its line is complete. */
export class LineReader {
  readonly #maximumBytes: number;
  /** The line received so far. */
  #pieces: Buffer[] = [];
  #size = 0;

  constructor(maximumBytes: number) {
    this.#maximumBytes = maximumBytes;
  }

  /**
   * Hands each line that `chunk` completes to `onLine`, which answers whether to go on. False when a line grew
   * too long: the rest of the chunk is dropped then.
   */
  read(chunk: Buffer, onLine: (line: string) => boolean): boolean {
    let start = 0;
    for (;;) {
      const end = chunk.indexOf(LINE_FEED, start);
      const stop = end < 0 ? chunk.length : end;
      if (this.#size + stop - start > this.#maximumBytes) return false;
      if (end < 0) {
        this.#keep(chunk.subarray(start));
        return true;
      }
      if (!onLine(this.#complete(chunk, start, end))) return true;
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
