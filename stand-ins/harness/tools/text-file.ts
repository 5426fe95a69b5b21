import { isUtf8 } from "node:buffer";
import { createHash } from "node:crypto";
import {
  closeSync,
  fsyncSync,
  ftruncateSync,
  openSync,
  readFileSync,
  rmSync,
  statSync,
  writeSync,
} from "node:fs";
import {
  fileText,
  isMostlyUtf8,
  markedEncoding,
  WESTERN_SIGNS,
  westernText,
} from "../../../src/host/files/file-text.ts";

const MAX_FILE_BYTES = 32 * 1024 * 1024;

/** The text of a file and how it is encoded, so that a change keeps the encoding. */
export interface TextFile {
  text: string;
  bytes: Buffer;
  encoding: Encoding;
  /** The byte order mark at the beginning of some files. */
  mark: string;
}

type Encoding = "utf-8" | "mostly utf-8" | "utf-16le" | "utf-16be" | "windows-1252" | "iso-8859-1";

export function readBytes(file: string): Buffer {
  const status = statSync(file);
  // Reading a pipe or a device might never end.
  if (!status.isFile()) throw new Error("This is no regular file.");
  if (status.size > MAX_FILE_BYTES) throw new Error("The file is too large: use a command.");
  return readFileSync(file);
}

export function readTextFile(file: string): TextFile {
  return asText(readBytes(file));
}

export function asText(bytes: Buffer): TextFile {
  const encoding = encodingOf(bytes);
  if (!encoding.startsWith("utf-16") && bytes.subarray(0, 8192).includes(0)) {
    throw new Error("The file is no text.");
  }
  const text = encoding.startsWith("utf")
    ? new TextDecoder(encoding, { fatal: true, ignoreBOM: true }).decode(bytes)
    : encoding === "mostly utf-8"
      ? fileText(bytes)
      : westernText(bytes);
  const mark = text.startsWith("\uFEFF") ? "\uFEFF" : "";
  return { text: text.slice(mark.length), bytes, encoding, mark };
}

/** Writes `text` in the file's previous encoding, if it existed; returns the hash of the new content. */
export function writeTextFile(file: string, text: string, before?: TextFile): string {
  const bytes = before ? encoded(before.mark + text, before) : Buffer.from(text);
  // Agents of other sessions may work in the same folder, and the person may save.
  if (before && !readFileSync(file).equals(before.bytes))
    throw new Error("Somebody else changed the file at the same moment, so nothing was written: try again.");
  // The old content is written over without emptying the file first: while the disk fills up, another program could take
  // that room, and neither content would fit again.
  const descriptor = openSync(file, before ? "r+" : "w");
  try {
    writeWhole(descriptor, bytes);
  } catch (error) {
    if (before) writeWhole(descriptor, before.bytes);
    else rmSync(file, { force: true });
    throw error;
  } finally {
    closeSync(descriptor);
  }
  return digestOf(bytes);
}

function writeWhole(descriptor: number, bytes: Buffer): void {
  for (let place = 0; place < bytes.length; ) {
    place += writeSync(descriptor, bytes, place, bytes.length - place, place);
  }
  ftruncateSync(descriptor, bytes.length);
  try {
    // A power failure could leave the beginning of the old content otherwise.
    fsyncSync(descriptor);
  } catch (error) {
    // Some drives can't flush. Others only tell now that they have no room.
    if (LOSSES.has((error as NodeJS.ErrnoException).code)) throw error;
  }
}

/** The errors after which a drive may not have what was written. */
const LOSSES = new Set<string | undefined>(["ENOSPC", "EDQUOT", "EIO"]);

export function digestOf(bytes: Buffer): string {
  return createHash("sha256").update(bytes).digest("base64");
}

function encodingOf(bytes: Buffer): Encoding {
  const marked = markedEncoding(bytes);
  if (marked) return marked;
  if (isUtf8(bytes)) return "utf-8";
  if (isMostlyUtf8(bytes)) return "mostly utf-8";
  return bytes.some((byte) => isNewer(byte)) ? "windows-1252" : "iso-8859-1";
}

/** The bytes for which Windows-1252 has characters that ISO-8859-1 lacks. All others are the same in both. */
const isNewer = (byte: number) => byte >= 0x80 && byte < 0xa0;

/** The byte of a character in Windows-1252; -1 if it has none. */
export function westernByte(character: string): number {
  const place = WESTERN_SIGNS.indexOf(character);
  if (place >= 0) return 0x80 + place;
  const code = character.charCodeAt(0);
  return code < 0x80 || (code >= 0xa0 && code < 0x100) ? code : -1;
}

function encoded(text: string, before: TextFile): Buffer {
  const { encoding } = before;
  if (encoding === "utf-8") return Buffer.from(text);
  if (encoding === "mostly utf-8") return withKeptLines(text, before);
  if (encoding === "utf-16le") return Buffer.from(text, "utf16le");
  if (encoding === "utf-16be") return Buffer.from(text, "utf16le").swap16();
  const bytes = Buffer.alloc(text.length);
  for (let index = 0; index < text.length; index++) {
    const byte = westernByte(text.charAt(index));
    if (byte < 0 || (encoding === "iso-8859-1" && isNewer(byte))) {
      const character = String.fromCodePoint(text.codePointAt(index) ?? 0);
      throw new Error(
        `The file is written in ${encoding.toUpperCase()}, which has no "${character}": do without it, or convert the file first.`,
      );
    }
    bytes[index] = byte;
  }
  return bytes;
}

/** Lines that were there before keep their bytes, and new ones are written in UTF-8. */
function withKeptLines(text: string, before: TextFile): Buffer {
  const bytes = before.bytes.toString("latin1").split("\n");
  const kept = new Map<string, string[]>();
  for (const [index, line] of (before.mark + before.text).split("\n").entries()) {
    const same = kept.get(line) ?? [];
    kept.set(line, same);
    same.push(bytes[index] ?? "");
  }
  // The same text may stand there in both encodings, so the order counts.
  for (const same of kept.values()) same.reverse();
  const lines = text.split("\n").map((line) => kept.get(line)?.pop() ?? Buffer.from(line).toString("latin1"));
  return Buffer.from(lines.join("\n"), "latin1");
}
