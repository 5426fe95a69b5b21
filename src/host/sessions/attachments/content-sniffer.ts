import { isUtf8 } from "node:buffer";
import type { AttachmentMime, DocumentMime, ImageMime } from "../../../shared/prompts/media-types.ts";

/** How many bytes at the beginning and end of a large archive are searched for the names of its entries. */
export const ZIP_NAME_WINDOW = 65_536;

/** The type of a file by its content, not by its name. Null when such a file can't be attached. */
export function sniffAttachmentMime(bytes: Buffer): AttachmentMime | null {
  return sniffImageMime(bytes) ?? sniffDocumentMime(bytes) ?? sniffArchiveMime(bytes) ?? sniffTextMime(bytes);
}

export function sniffImageMime(bytes: Buffer): ImageMime | null {
  const begins = (text: string, at = 0) => bytes.toString("latin1", at, at + text.length) === text;
  if (begins("\x89PNG\r\n\x1a\n")) return "image/png";
  if (begins("\xff\xd8\xff")) return "image/jpeg";
  if (begins("GIF8") && bytes.length >= 6) return "image/gif";
  return begins("RIFF") && begins("WEBP", 8) ? "image/webp" : null;
}

export function sniffDocumentMime(bytes: Buffer): DocumentMime | null {
  if (bytes.toString("latin1", 0, 5) === "%PDF-") return "application/pdf";
  if (!hasZipHeader(bytes)) return null;
  const parts =
    bytes.length <= 2 * ZIP_NAME_WINDOW
      ? [bytes]
      : [bytes.subarray(0, ZIP_NAME_WINDOW), bytes.subarray(-ZIP_NAME_WINDOW)];
  const names = (name: string) => parts.some((part) => part.includes(name));
  if (!names("[Content_Types].xml")) return null;
  const office = "application/vnd.openxmlformats-officedocument";
  if (names("word/document.xml")) return `${office}.wordprocessingml.document`;
  if (names("ppt/presentation.xml")) return `${office}.presentationml.presentation`;
  return names("xl/workbook.xml") ? `${office}.spreadsheetml.sheet` : null;
}

export function sniffArchiveMime(bytes: Buffer): "application/zip" | null {
  return hasZipHeader(bytes) ? "application/zip" : null;
}

export function sniffTextMime(bytes: Buffer): "text/plain" | null {
  if (bytes.length === 0 || bytes.some((byte) => BINARY[byte] === 1)) return null;
  return isUtf8(bytes) ? "text/plain" : null;
}

/** A file's first entry, or the end record of an empty archive. */
function hasZipHeader(bytes: Buffer): boolean {
  return ["PK\x03\x04", "PK\x05\x06"].includes(bytes.toString("latin1", 0, 4));
}

/** 1 for bytes that never occur in a text. Tab, line feed, form feed, carriage return and escape do. */
const BINARY = Uint8Array.from({ length: 256 }, (_, byte) =>
  byte === 127 || (byte < 32 && ![9, 10, 12, 13, 27].includes(byte)) ? 1 : 0,
);
