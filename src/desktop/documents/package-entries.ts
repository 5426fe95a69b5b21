/*
 * Lists the entries of a ZIP archive after comparing its two descriptions of each one. The end
 * record is searched from the back of the file and leads to the central directory; each directory
 * header leads to a local header, which must agree with it. Names, declared sizes and the number
 * of slides are checked on the way, and afterwards the data ranges are tested for overlaps.
 * Nothing is unpacked here, so sizes and checksums are still claims that the reader of the data
 * has to confirm.
 */
import { crc32 } from "node:zlib";
import {
  DOCUMENT_PREVIEW_LIMITS,
  type DocumentKind,
  PreviewFailure,
} from "../../shared/documents/documents.ts";

const END_SIGNATURE = 0x06054b50;
const END_BYTES = 22;
/**
 * The length of the comment is a 16-bit number, which limits how far back the end record can lie.
 */
const MAX_COMMENT_BYTES = 0xffff;
const CENTRAL_SIGNATURE = 0x02014b50;
const CENTRAL_BYTES = 46;
const LOCAL_SIGNATURE = 0x04034b50;
const LOCAL_BYTES = 30;
const UNICODE_PATH = 0x7075;
/** Flags in the headers: both kinds of encryption, and sizes that follow the data. */
const ENCRYPTED = 0x41;
const SIZES_FOLLOW = 0x08;
const STORED = 0;
const DEFLATED = 8;

/** Parts that could run, or contain another document. */
const ACTIVE_PARTS = ["vbaproject.bin", "vbaprojectsignature.bin", "activex", "embeddings", "macrosheets"];
/**
 * The keys also define the Office kinds, so a new key extends both the type and its guard.
 */
const MAIN_PARTS = {
  xlsx: "xl/workbook.xml",
  docx: "word/document.xml",
  pptx: "ppt/presentation.xml",
};

export type OfficeKind = keyof typeof MAIN_PARTS;

export const isOfficeKind = (kind: DocumentKind): kind is OfficeKind => kind in MAIN_PARTS;

export interface PackageEntry {
  name: string;
  /** The position of its data in the file. */
  start: number;
  end: number;
  /** Its uncompressed size according to the file. */
  expanded: number;
  isDeflated: boolean;
  crc: number;
}

/**
 * The parts of an Office file. Throws unless every program would read the archive in the same way: no gaps, overlaps
 * or second directory, and nothing encrypted or active.
 */
export function packageEntries(file: Buffer, kind: OfficeKind): PackageEntry[] {
  const { count, start, end } = findDirectory(file);
  const entries = new Map<string, PackageEntry>();
  const spans: [start: number, end: number][] = [];
  let [at, expanded, slides] = [start, 0, 0];
  for (let index = 0; index < count; index++) {
    // Each header tells where the next one begins, so the headers are read strictly in order.
    const header = readCentralHeader(file, at, end);
    const entry = readEntry(file, header, start);
    const { name } = entry;
    if (!isSoundName(name) || entries.has(name)) throw invalid();
    refuseActive(name, entry.expanded, kind);
    slides += Number(/^ppt\/slides\/slide\d+\.xml$/.test(name));
    expanded += entry.expanded;
    // The total uses declared sizes, so an archive that admits to being too large is refused
    // before any inflating.
    const isTooLarge = entry.expanded > limits.maxZipEntryBytes || expanded > limits.maxZipExpandedBytes;
    if (slides > limits.maxSlides || isTooLarge) throw new PreviewFailure("resource-limit");
    entries.set(name, entry);
    // The range runs from the local header to the end of the data, so it includes the name and the
    // extra field.
    spans.push([header.localOffset, entry.end]);
    at = header.end;
  }
  // The counted headers must fill the directory exactly; bytes left over could hide further
  // entries.
  if (at !== end) throw invalid();
  spans.sort(([one], [other]) => one - other);
  // In order of their starts, each range is compared with the one before. 0 to 100 and 100 to 180
  // may touch, but 0 to 100 and 90 to 180 overlap.
  if (spans.some(([next], index) => next < (spans[index - 1]?.[1] ?? 0))) throw invalid();
  if (!entries.has("[Content_Types].xml") || !entries.has(MAIN_PARTS[kind])) throw invalid();
  return [...entries.values()];
}

const limits = DOCUMENT_PREVIEW_LIMITS;

function findDirectory(file: Buffer) {
  // Negative for a file shorter than the record. The search then does not run, and the next check
  // refuses the file.
  const last = file.length - END_BYTES;
  let end = last;
  // The comment must reach exactly to the end of the file. With a comment of 5 bytes the record
  // starts 27 bytes before the end, and the same signature at another place does not count unless
  // its length fits too.
  const isEnd = (at: number) =>
    file.readUInt32LE(at) === END_SIGNATURE && at + END_BYTES + file.readUInt16LE(at + 20) === file.length;
  while (end >= Math.max(0, last - MAX_COMMENT_BYTES) && !isEnd(end)) end--;
  if (end < Math.max(0, last - MAX_COMMENT_BYTES)) throw invalid();
  const count = file.readUInt16LE(end + 10);
  if (count > limits.maxZipEntries) throw new PreviewFailure("resource-limit");
  // One 32-bit read covers two adjacent 16-bit disk numbers, both of which must be zero.
  const isOneDisk = file.readUInt32LE(end + 4) === 0 && file.readUInt16LE(end + 8) === count;
  const start = file.readUInt32LE(end + 16);
  // The directory must end where the end record begins: a start of 1000 and a size of 200 require
  // the record at 1200.
  if (count === 0 || !isOneDisk || start + file.readUInt32LE(end + 12) !== end) throw invalid();
  return { count, start, end };
}

interface CentralHeader {
  flags: number;
  method: number;
  crc: number;
  compressed: number;
  expanded: number;
  localOffset: number;
  name: Buffer;
  end: number;
}

function readCentralHeader(file: Buffer, at: number, directoryEnd: number): CentralHeader {
  // The range is tested first, so the reads of the fixed fields stay within the directory.
  if (at + CENTRAL_BYTES > directoryEnd || file.readUInt32LE(at) !== CENTRAL_SIGNATURE) throw invalid();
  // The name, the extra field and the comment follow the fixed 46 bytes in this order, each with
  // its own length.
  const nameEnd = at + CENTRAL_BYTES + file.readUInt16LE(at + 28);
  const extraEnd = nameEnd + file.readUInt16LE(at + 30);
  const end = extraEnd + file.readUInt16LE(at + 32);
  const flags = file.readUInt16LE(at + 8);
  const method = file.readUInt16LE(at + 10);
  const isKnown = method === STORED || method === DEFLATED;
  if (end > directoryEnd || file.readUInt16LE(at + 34) !== 0 || flags & ENCRYPTED || !isKnown)
    throw invalid();
  const name = file.subarray(at + CENTRAL_BYTES, nameEnd);
  if (name.length === 0) throw invalid();
  validateExtra(file.subarray(nameEnd, extraEnd), name);
  return {
    flags,
    method,
    crc: file.readUInt32LE(at + 16),
    compressed: file.readUInt32LE(at + 20),
    expanded: file.readUInt32LE(at + 24),
    localOffset: file.readUInt32LE(at + 42),
    name,
    end,
  };
}

/** Reads an entry; throws when its local header differs from the directory. */
function readEntry(file: Buffer, central: CentralHeader, directory: number): PackageEntry {
  const { localOffset: at, name, flags, method, crc, compressed, expanded } = central;
  // Local headers and their data must lie before the directory.
  if (at + LOCAL_BYTES > directory || file.readUInt32LE(at) !== LOCAL_SIGNATURE) throw invalid();
  const nameEnd = at + LOCAL_BYTES + file.readUInt16LE(at + 26);
  // Uses the lengths in the local header, because its extra field may differ in length from the
  // one in the directory.
  const start = nameEnd + file.readUInt16LE(at + 28);
  const end = start + compressed;
  // If the sizes follow the data, the local fields are not compared and the values of the
  // directory are used.
  const hasSizes = (flags & SIZES_FOLLOW) === 0;
  if (
    end > directory ||
    file.readUInt16LE(at + 6) !== flags ||
    file.readUInt16LE(at + 8) !== method ||
    !file.subarray(at + LOCAL_BYTES, nameEnd).equals(name) ||
    (hasSizes && file.readUInt32LE(at + 14) !== crc) ||
    (hasSizes && file.readUInt32LE(at + 18) !== compressed) ||
    (hasSizes && file.readUInt32LE(at + 22) !== expanded) ||
    (method === STORED && compressed !== expanded)
  ) {
    throw invalid();
  }
  validateExtra(file.subarray(nameEnd, start), name);
  return { name: decodeName(name), start, end, expanded, isDeflated: method === DEFLATED, crc };
}

/** Throws when the extra field contains another name than the header. */
function validateExtra(extra: Buffer, name: Buffer): void {
  let isNamed = false;
  // The field is a series of records: two bytes for the type, two for the size, then the data. A
  // size of 9 moves on by 13 bytes, and even a size of 0 moves on by 4.
  for (let at = 0; at < extra.length; ) {
    if (at + 4 > extra.length) throw invalid();
    const size = extra.readUInt16LE(at + 2);
    const data = extra.subarray(at + 4, at + 4 + size);
    if (data.length < size) throw invalid();
    if (extra.readUInt16LE(at) === UNICODE_PATH) {
      // A version byte and a four-byte checksum come before the name. The size is tested first, so
      // the checksum is not read from shorter data.
      const isSame =
        size >= 5 && data[0] === 1 && data.readUInt32LE(1) === crc32(name) && data.subarray(5).equals(name);
      if (isNamed || !isSame) throw invalid();
      isNamed = true;
    }
    at += 4 + size;
  }
}

function decodeName(name: Buffer): string {
  try {
    // With ignoreBOM a leading byte order mark stays in the name, so two names that differ only in
    // it remain different.
    return new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(name);
  } catch {
    throw invalid();
  }
}

/**
 * Removes one final slash at most, so "a/" passes while "a//", "/a" and "a/../b" are refused.
 */
function isSoundName(name: string): boolean {
  // Names of folders end in "/".
  const parts = name.replace(/\/$/, "").split("/");
  return !/[\\\u0000-\u001f]/.test(name) && !parts.some((part) => ["", ".", ".."].includes(part));
}

function refuseActive(name: string, size: number, kind: OfficeKind): void {
  // Compares whole parts of the path without regard to case: "xl/Embeddings/a.bin" is caught,
  // "xl/embeddings2/a.bin" is not.
  if (!name.split("/").some((part) => ACTIVE_PARTS.includes(part.toLowerCase()))) return;
  // The data for charts in a presentation.
  const isChartData =
    /^ppt\/embeddings\/[^/]+\.xlsx$/i.test(name) || (name === "ppt/embeddings/" && size === 0);
  if (kind !== "pptx" || !isChartData) throw new PreviewFailure("unsupported-format");
}

const invalid = () => new PreviewFailure("invalid-format");
