/*
 * Finds the pixel size of a PNG, GIF, WebP or JPEG from its header, without decoding the picture.
 * The signature picks the format, and WebP and JPEG are then walked piece by piece until one
 * states the size. Broken structure is invalid; an unknown signature or a size that is not found
 * is unsupported.
 */
import { DOCUMENT_PREVIEW_LIMITS, PreviewFailure } from "../../shared/documents/documents.ts";

const PNG = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
/** A picture's frame header; the numbers between belong to other segments. */
const JPEG_FRAMES = new Set([0xc0, 0xc1, 0xc2, 0xc3, 0xc5, 0xc6, 0xc7, 0xc9, 0xca, 0xcb, 0xcd, 0xce, 0xcf]);
const [JPEG_END, JPEG_SCAN] = [0xd9, 0xda];

export function isRasterHeader(bytes: Buffer): boolean {
  return isPng(bytes) || isGif(bytes) || isWebp(bytes) || isJpeg(bytes);
}

/** Throws for pictures that are too large to draw, and for files that are no picture of a known type. */
export function validateImageHeader(bytes: Buffer): void {
  const [width, height] = sizeOf(bytes);
  // PNG, GIF and plain VP8 can state zero; the other WebP forms add one.
  if (width < 1 || height < 1) throw invalid();
  if (width * height > DOCUMENT_PREVIEW_LIMITS.maxImagePixels) throw new PreviewFailure("resource-limit");
}

type Size = [width: number, height: number];

function sizeOf(bytes: Buffer): Size {
  // With too few bytes, a known signature falls through to unsupported.
  if (isPng(bytes) && bytes.length >= 24) {
    if (bytes.readUInt32BE(8) !== 13 || bytes.toString("latin1", 12, 16) !== "IHDR") throw invalid();
    return [bytes.readUInt32BE(16), bytes.readUInt32BE(20)];
  }
  if (isGif(bytes) && bytes.length >= 10) return [bytes.readUInt16LE(6), bytes.readUInt16LE(8)];
  if (isWebp(bytes)) return webpSize(bytes);
  if (isJpeg(bytes) && bytes.length >= 4) return jpegSize(bytes);
  throw unsupported();
}

function webpSize(bytes: Buffer): Size {
  for (let at = 12; at + 8 <= bytes.length; ) {
    const type = bytes.toString("latin1", at, at + 4);
    const size = bytes.readUInt32LE(at + 4);
    const data = at + 8;
    // Checks the stated chunk size and the bytes at hand, since either may be too short.
    const has = (count: number) => size >= count && data + count <= bytes.length;
    if (type === "VP8X" && has(10))
      return [1 + bytes.readUIntLE(data + 4, 3), 1 + bytes.readUIntLE(data + 7, 3)];
    if (type === "VP8L" && has(5) && bytes[data] === 0x2f) {
      const sides = bytes.readUInt32LE(data + 1);
      // Two 14-bit numbers, each stored less one: 0x3fff gives 16384.
      return [(sides & 0x3fff) + 1, ((sides >>> 14) & 0x3fff) + 1];
    }
    if (type === "VP8 " && has(10) && bytes.readUIntBE(data + 3, 3) === 0x9d012a) {
      // The upper two bits hold a scale, not part of the size.
      return [bytes.readUInt16LE(data + 6) & 0x3fff, bytes.readUInt16LE(data + 8) & 0x3fff];
    }
    // Chunks are padded to even length: a size of 5 moves on by 6.
    at = data + size + (size % 2);
  }
  throw unsupported();
}

function jpegSize(bytes: Buffer): Size {
  for (let at = 2; at + 4 <= bytes.length; ) {
    if (bytes[at] !== 0xff) throw invalid();
    while (bytes[at] === 0xff) at++;
    // Running out of bytes counts as the end marker, and so as invalid.
    const marker = bytes[at] ?? JPEG_END;
    const start = at + 1;
    if (marker === JPEG_END || marker === JPEG_SCAN || start + 2 > bytes.length) throw invalid();
    const length = bytes.readUInt16BE(start);
    // The length includes its own two bytes; less would point back into itself.
    if (length < 2) throw invalid();
    if (start + length > bytes.length) throw unsupported();
    if (JPEG_FRAMES.has(marker)) {
      if (length < 8) throw invalid();
      // Height comes before width, after one byte of precision.
      return [bytes.readUInt16BE(start + 5), bytes.readUInt16BE(start + 3)];
    }
    at = start + length;
  }
  throw unsupported();
}

const isPng = (bytes: Buffer) => bytes.subarray(0, 8).equals(PNG);
const isGif = (bytes: Buffer) => /^GIF8[79]a/.test(bytes.toString("latin1", 0, 6));
const isWebp = (bytes: Buffer) => /^RIFF.{4}WEBP/s.test(bytes.toString("latin1", 0, 12));
const isJpeg = (bytes: Buffer) => bytes[0] === 0xff && bytes[1] === 0xd8;

const invalid = () => new PreviewFailure("invalid-format");
const unsupported = () => new PreviewFailure("unsupported-format");
