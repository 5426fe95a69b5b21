import { isUtf8 } from "node:buffer";

/**
 * The characters of Windows-1252 for the bytes 0x80 to 0x9F. All other bytes mean the same as in ISO-8859-1. The
 * decoder of Node.js confuses the two.
 */
export const WESTERN_SIGNS = "€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ";

export const westernText = (bytes: Buffer) =>
  bytes.toString("latin1").replace(/[\x80-\x9f]/g, (sign) => WESTERN_SIGNS.charAt(sign.charCodeAt(0) - 0x80));

/** A character in UTF-8, or a single byte of another encoding. */
const SIGNS = /[\xc2-\xdf][\x80-\xbf]|[\xe0-\xef][\x80-\xbf]{2}|[\xf0-\xf4][\x80-\xbf]{3}|[\x80-\xff]/g;

/** What the decoder puts in place of bytes that are not UTF-8. */
const UNREADABLE = "\uFFFD";

/** Whether a text is written in UTF-8 except for a few bytes, which other programs have added. */
export function isMostlyUtf8(bytes: Buffer): boolean {
  let balance = 0;
  for (const sign of bytes.toString()) if (sign > "\x7f") balance += sign === UNREADABLE ? -1 : 1;
  return balance > 0;
}

function withStrayBytes(line: Buffer): string {
  return line.toString("latin1").replace(SIGNS, (sign) => {
    const bytes = Buffer.from(sign, "latin1");
    return isUtf8(bytes) ? bytes.toString() : westernText(bytes);
  });
}

/** The encoding that a mark at the beginning tells. */
export function markedEncoding([first, second]: Buffer): "utf-16le" | "utf-16be" | undefined {
  if (first === 0xff && second === 0xfe) return "utf-16le";
  return first === 0xfe && second === 0xff ? "utf-16be" : undefined;
}

/**
 * Decodes text from files whose encoding is unknown. Without a mark that tells it, lines that are not UTF-8 are read as
 * Windows-1252. Each line is looked at by itself, since the text may come from several files. If most of the text is
 * UTF-8, such a line has only some bytes of the other encoding.
 */
export function fileText(bytes: Buffer): string {
  if (isUtf8(bytes)) return bytes.toString();
  const marked = markedEncoding(bytes);
  if (marked) return new TextDecoder(marked).decode(bytes);
  const decode = isMostlyUtf8(bytes) ? withStrayBytes : westernText;
  let text = "";
  for (let start = 0, end = 0; start < bytes.length; start = end) {
    end = bytes.indexOf("\n", start) + 1 || bytes.length;
    const line = bytes.subarray(start, end);
    text += isUtf8(line) ? line.toString() : decode(line);
  }
  return text;
}
