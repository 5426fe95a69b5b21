import { foldLine } from "./transcript-lines.ts";

const LINE_FEED = 0x0a;
const SPACE = 0x20;
const QUOTE = 0x22;
const BACKSLASH = 0x5c;
const LETTER_U = 0x75;
/** White space that JSON writes as a backslash and a letter; other escapes stand for the character itself. */
const ESCAPED_SPACE = [..."bfnrt"].map((letter) => letter.charCodeAt(0));
const DROPPED = [..."^`"].map((accent) => accent.charCodeAt(0));

/** The folded form of each byte: itself in lower case, or 0 when more has to be considered. */
const PLAIN = Uint8Array.from({ length: 256 }, (_, code) => {
  const isPlain =
    code > SPACE && code < 0x7f && code !== QUOTE && code !== BACKSLASH && !DROPPED.includes(code);
  return isPlain ? String.fromCharCode(code).toLowerCase().charCodeAt(0) : 0;
});

/** The folded forms of characters beyond ASCII, filled as they occur. */
const foldedCharacters = new Map<number, Uint8Array>();
/** A Korean syllable becomes three letters. */
const MAX_GROWTH = 3;

/**
 * Texts without case, accents and line breaks, stored as bytes for a fast search. Folds at least as much as the
 * comparison for display, so that a search here misses nothing.
 */
export class FoldedText {
  #bytes = Buffer.alloc(0);
  length = 0;

  /** Adds the JSON string that begins at `start`; answers the position of its end. */
  addJsonString(json: Buffer, start: number, end: number): number {
    this.#reserve(end - start);
    const bytes = this.#bytes;
    let length = this.length;
    let at = start + 1;
    while (at < end) {
      const byte = json[at] ?? 0;
      const plain = PLAIN[byte] ?? 0;
      if (plain !== 0) {
        bytes[length++] = plain;
        at++;
        continue;
      }
      if (byte === QUOTE) break;
      this.length = length;
      if (byte === BACKSLASH) at = this.#addEscaped(json, at);
      else if (byte >= 0x80) at = this.#addEncoded(json, at);
      else {
        this.#put(byte);
        at++;
      }
      length = this.length;
    }
    this.length = length;
    return at + 1;
  }

  addText(text: string): void {
    const json = Buffer.from(JSON.stringify(text));
    this.addJsonString(json, 0, json.length);
  }

  endLine(): void {
    this.#reserve(1);
    this.#bytes[this.length++] = LINE_FEED;
  }

  /** A copy of the bytes so far; the next text starts again at 0. */
  take(): Buffer {
    const taken = Buffer.allocUnsafeSlow(this.length);
    this.#bytes.copy(taken);
    this.length = 0;
    return taken;
  }

  #addEscaped(json: Buffer, at: number): number {
    const letter = json[at + 1] ?? 0;
    if (letter !== LETTER_U) {
      this.#put(ESCAPED_SPACE.includes(letter) ? SPACE : letter);
      return at + 2;
    }
    const unit = hexadecimal(json, at + 2);
    const next = json[at + 7] === LETTER_U ? hexadecimal(json, at + 8) : 0;
    const isPair = unit >= 0xd800 && unit < 0xdc00 && next >= 0xdc00 && next < 0xe000;
    this.#addCharacter(isPair ? 0x10000 + ((unit - 0xd800) << 10) + (next - 0xdc00) : unit);
    return at + (isPair ? 12 : 6);
  }

  #addEncoded(json: Buffer, at: number): number {
    const lead = json[at] ?? 0;
    const length = lead < 0xe0 ? 2 : lead < 0xf0 ? 3 : 4;
    let codePoint = lead & (0xff >> (length + 1));
    for (let next = 1; next < length; next++) codePoint = (codePoint << 6) | ((json[at + next] ?? 0) & 0x3f);
    this.#addCharacter(codePoint);
    return at + length;
  }

  #addCharacter(codePoint: number): void {
    let folded = foldedCharacters.get(codePoint);
    if (!folded) {
      const character = codePoint <= 0x10ffff ? String.fromCodePoint(codePoint) : "";
      folded = Buffer.from(foldLine(character).replace(/\s/g, " "));
      foldedCharacters.set(codePoint, folded);
    }
    for (const byte of folded) this.#put(byte);
  }

  #put(byte: number): void {
    if (DROPPED.includes(byte)) return;
    if (byte > SPACE) {
      this.#bytes[this.length++] = PLAIN[byte] || byte;
      return;
    }
    const last = this.length === 0 ? LINE_FEED : this.#bytes[this.length - 1];
    if (last !== SPACE && last !== LINE_FEED) this.#bytes[this.length++] = SPACE;
  }

  #reserve(jsonBytes: number): void {
    const needed = this.length + MAX_GROWTH * jsonBytes;
    if (needed > this.#bytes.length) this.#bytes = Buffer.concat([this.#bytes], 2 * needed);
  }
}

const hexadecimal = (json: Buffer, at: number) =>
  Number.parseInt(json.toString("latin1", at, at + 4), 16) || 0;
