import { isUtf8 } from "node:buffer";

/**
 * The characters of Windows-1252 for the bytes 0x80 to 0x9F. All other bytes mean the same as in ISO-8859-1. The
 * decoder of Node.js confuses the two.
 */
export const WESTERN_SIGNS = "€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ";

export const westernText = (bytes: Buffer) =>
  bytes.toString("latin1").replace(/[\x80-\x9f]/g, (sign) => WESTERN_SIGNS.charAt(sign.charCodeAt(0) - 0x80));

/**
 * Decodes text from files whose encoding is unknown: lines that are not UTF-8 are read as Windows-1252. Each line is
 * looked at by itself, since the text may come from several files.
 */
export function fileText(bytes: Buffer): string {
  if (isUtf8(bytes)) return bytes.toString();
  let text = "";
  for (let start = 0, end = 0; start < bytes.length; start = end) {
    end = bytes.indexOf("\n", start) + 1 || bytes.length;
    const line = bytes.subarray(start, end);
    text += isUtf8(line) ? line.toString() : westernText(line);
  }
  return text;
}
