/** Parsing a JSON text with this many values takes up to 100 ms, in which the host can't answer any request. */
const MOST_VALUES = 250_000;
const [QUOTE, COMMA, OPEN_LIST, BACKSLASH, OPEN_RECORD] = [0x22, 0x2c, 0x5b, 0x5c, 0x7b];

/**
 * A text that arrives in pieces, limited in bytes and in its number of JSON values: a picture of 16 MB is one value,
 * while 4 MB of empty records take a second to parse.
 */
export class IncomingBytes {
  readonly #maximum: number;
  #pieces: Buffer[] = [];
  #size = 0;
  /** Only set for a text large enough to hold too many values. */
  #values: ValueCount | undefined;

  constructor(maximum: number) {
    this.#maximum = maximum;
  }

  get size(): number {
    return this.#size;
  }

  /** Adds a piece. False when that makes the text too large. */
  add(piece: Buffer): boolean {
    this.#size += piece.length;
    this.#pieces.push(piece);
    if (this.#size > this.#maximum) return false;
    if (this.#size <= MOST_VALUES) return true;
    const uncounted = this.#values ? [piece] : this.#pieces;
    this.#values ??= new ValueCount();
    for (const bytes of uncounted) this.#values.add(bytes);
    return this.#values.count <= MOST_VALUES;
  }

  /** Returns what has arrived, or only its beginning, and starts a new text. */
  take(length = this.#size): Buffer {
    const [first = Buffer.alloc(0), ...others] = this.#pieces;
    this.#pieces = [];
    this.#size = 0;
    this.#values = undefined;
    return others.length === 0 ? first.subarray(0, length) : Buffer.concat([first, ...others], length);
  }
}

/** Whether a complete text holds too many values to parse at once. */
export const isCrowded = (text: string): boolean =>
  text.length > MOST_VALUES && !new IncomingBytes(Number.POSITIVE_INFINITY).add(Buffer.from(text));

class ValueCount {
  count = 0;
  #isInString = false;
  /** Whether the string so far ends with a backslash that escapes the next character. */
  #escapesNext = false;

  add(piece: Buffer): void {
    for (let at = this.#isInString ? this.#endOfString(piece, 0) + 1 : 0; at < piece.length; at++) {
      const byte = piece[at];
      if (byte === QUOTE) at = this.#endOfString(piece, at + 1);
      else if (byte === COMMA || byte === OPEN_LIST || byte === OPEN_RECORD) this.count += 1;
    }
  }

  /** The position of the quote that ends the string continued at `start`, or the piece's end. */
  #endOfString(piece: Buffer, start: number): number {
    let end = start - 1;
    do end = piece.indexOf(QUOTE, end + 1);
    while (end >= 0 && this.#isEscaped(piece, start, end));
    this.#escapesNext = end < 0 && this.#isEscaped(piece, start, piece.length);
    this.#isInString = end < 0;
    return end < 0 ? piece.length : end;
  }

  #isEscaped(piece: Buffer, start: number, end: number): boolean {
    let first = end;
    while (first > start && piece[first - 1] === BACKSLASH) first -= 1;
    const isOdd = (end - first) % 2 === 1;
    return first === start && this.#escapesNext ? !isOdd : isOdd;
  }
}
