import { FoldedText } from "./folded-text.ts";
import { FileLineReader, NextOccurrence } from "./line-reader.ts";
import { parseLine, type SpokenMessage } from "./transcript-lines.ts";

/** Longer lines are not searched. */
const MAX_LINE_CHARS = 512 * 1024;
const MAX_BYTES_PER_CHAR = 3;
// How the harness writes a message; lines in another form are parsed completely.
const ROLE = Buffer.from('"message":{"role":"');
const TOOL_RESULT = Buffer.from('toolResult"');
const ASSISTANT = Buffer.from('assistant","content":[');
const TEXT = Buffer.from('"text":"');

/** A message's position in its conversation file, in bytes. */
export interface MessagePlace {
  offset: number;
  length: number;
  /** The turn to which it belongs; -1 before the person's first message. */
  turnIndex: number;
}

/**
 * The messages of one conversation file, without tools' output. That is a small part of the file, kept in memory so
 * that the next search need not read it again.
 */
export interface SpokenText {
  folded: Buffer;
  /** Where each message begins in `folded`. */
  starts: number[];
  places: MessagePlace[];
}

/** Reads conversation files one after the other, reusing the same memory. */
export class SpokenTextReader {
  readonly #lines = new FileLineReader();
  readonly #folded = new FoldedText();
  readonly #nextRole = new NextOccurrence(ROLE);
  readonly #nextText = new NextOccurrence(TEXT);

  async read(file: string, withTools = false): Promise<SpokenText> {
    const folded = this.#folded;
    const starts: number[] = [];
    const places: MessagePlace[] = [];
    let turnIndex = -1;
    const addLine = (bytes: Buffer, start: number, end: number, offset: number) => {
      const roleAt = this.#nextRole.from(bytes, start) + ROLE.length;
      const says = (beginning: Buffer) => roleAt < end && hasAt(bytes, roleAt, beginning);
      if (!withTools && says(TOOL_RESULT)) return true;

      const begin = folded.length;
      // Most lines are the agent's, from which the texts are taken without parsing the rest.
      if (says(ASSISTANT) && end - start <= MAX_LINE_CHARS) this.#addTexts(bytes, roleAt, end);
      else {
        const message = parseMessage(bytes.toString("utf8", start, end));
        if (message?.role === "user") turnIndex++;
        if (message) folded.addText(message.text);
      }
      if (folded.length > begin) {
        folded.endLine();
        starts.push(begin);
        places.push({ offset, length: end - start, turnIndex });
      }
      return true;
    };
    folded.length = 0;
    await this.#lines.read(file, addLine, MAX_LINE_CHARS * MAX_BYTES_PER_CHAR);
    return { folded: folded.take(), starts, places };
  }

  /** Adds every text in the line, also arguments of tools; matches in those are dropped later. */
  #addTexts(bytes: Buffer, start: number, end: number): void {
    let at = this.#nextText.from(bytes, start);
    while (at < end) {
      at = this.#folded.addJsonString(bytes, at + TEXT.length - 1, end);
      at = this.#nextText.from(bytes, at);
    }
  }
}

/** Compares in place, since making a string for every line would take longer than reading it. */
function hasAt(bytes: Buffer, at: number, expected: Buffer): boolean {
  for (let index = 0; index < expected.length; index++) {
    if (bytes[at + index] !== expected[index]) return false;
  }
  return true;
}

/** A search text in the form that `placesOf` needs. */
export function foldedKey(key: string): Buffer {
  const folded = new FoldedText();
  folded.addText(key);
  return folded.take();
}

/** The messages that may contain the search text, in the order of the file. */
export function* placesOf(needle: Buffer, { folded, starts, places }: SpokenText): Generator<MessagePlace> {
  let message = 0;
  for (let at = folded.indexOf(needle); at >= 0; at = folded.indexOf(needle, starts[message])) {
    while ((starts[message] ?? folded.length) <= at) message++;
    const place = places[message - 1];
    if (place) yield place;
    if (message === starts.length) return;
  }
}

/** The message in a line, or null when there is nothing to search. */
export function parseMessage(line: string): SpokenMessage | null {
  return line.length > MAX_LINE_CHARS ? null : parseLine(line);
}
