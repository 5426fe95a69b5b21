import { REMOTE_MAX_FRAME_BYTES } from "../../../shared/sessions/remote-target.ts";

const LINE_FEED = 10;

/** Cuts bytes into lines. Each byte is searched once, however many chunks a line comes in. */
export class LineReader {
  #pieces: Buffer[] = [];
  #size = 0;

  /** The lines that the chunk completes. Fails with a `RangeError` at a line that is longer than a frame may be. */
  *read(chunk: Buffer): Generator<Buffer, void> {
    let start = 0;
    for (let end = chunk.indexOf(LINE_FEED); end >= 0; end = chunk.indexOf(LINE_FEED, start)) {
      this.#keep(chunk.subarray(start, end));
      start = end + 1;
      yield this.rest();
    }
    if (start < chunk.length) this.#keep(chunk.subarray(start));
  }

  /** Takes the bytes of the line that is not complete. */
  rest(): Buffer {
    const [only = Buffer.alloc(0)] = this.#pieces;
    const line = this.#pieces.length > 1 ? Buffer.concat(this.#pieces) : only;
    this.#pieces = [];
    this.#size = 0;
    return line;
  }

  #keep(piece: Buffer): void {
    this.#size += piece.length;
    if (this.#size > REMOTE_MAX_FRAME_BYTES) throw new RangeError("The line is too long.");
    this.#pieces.push(piece);
  }
}
