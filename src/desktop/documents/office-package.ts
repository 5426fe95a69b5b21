/*
 * Reads each entry of an Office archive once, in pieces of at most 16 KiB, and refuses the file at
 * the first broken rule. The entry list comes from the archive's directory; the pieces of an
 * entry, stored or inflated, then go to one callback that counts bytes, updates the checksum and
 * feeds XML to an inspector. A single budget runs through the entries in order, so sizes,
 * elements, cells and the deadline hold for the package as a whole, and pictures declared in
 * earlier parts are known when later ones are judged.
 */
import { setImmediate as nextTurn } from "node:timers/promises";
import { crc32, createInflateRaw } from "node:zlib";
import { DOCUMENT_PREVIEW_LIMITS, PreviewFailure } from "../../shared/documents/documents.ts";
import { isRasterHeader, validateImageHeader } from "./image-header.ts";
import { type PackageBudget, XmlInspector } from "./office-xml.ts";
import { type OfficeKind, type PackageEntry, packageEntries } from "./package-entries.ts";

const { maxImageHeaderBytes, maxInflateMs, maxZipEntryBytes, maxZipExpandedBytes } = DOCUMENT_PREVIEW_LIMITS;
const SLICE_BYTES = 16 * 1024;
/** After this many slices, other work gets its turn. */
const SLICES_AT_ONCE = 16;
const IMAGE_EXTENSIONS = ["png", "jpg", "jpeg", "gif", "webp", "bmp", "tif", "tiff", "svg", "emf", "wmf"];

interface Budget extends PackageBudget {
  bytes: number;
  deadline: number;
}

/** Accepts an Office file only if all its parts have been read and are harmless. */
export async function validatePackage(file: Buffer, kind: OfficeKind): Promise<void> {
  const entries = packageEntries(file, kind);
  const budget: Budget = {
    bytes: 0,
    elements: 0,
    cells: 0,
    gridCells: 0,
    imageParts: new Set(),
    imageExtensions: new Set(),
    deadline: Date.now() + maxInflateMs,
  };
  // Sorted so that the declarations of pictures are read before the pictures.
  const rank = ({ name }: PackageEntry) =>
    name === "[Content_Types].xml" ? 0 : /\.rels$/i.test(name) ? 1 : 2;
  for (const entry of entries.sort((one, other) => rank(one) - rank(other))) {
    await validateEntry(file, entry, budget);
  }
}

async function validateEntry(file: Buffer, entry: PackageEntry, budget: Budget): Promise<void> {
  const { name, expanded } = entry;
  const xml = /\.(?:xml|rels|vml)$/i.test(name) ? new XmlInspector(name, budget) : undefined;
  // Sized by the declared length up to the limit. The copy below stops at the end of this buffer,
  // so a longer first piece cannot overrun it.
  const header = Buffer.alloc(Math.min(expanded, maxImageHeaderBytes));
  let [size, crc] = [0, 0];
  const inspect = (chunk: Buffer) => {
    if (size < header.length) chunk.copy(header, size);
    size += chunk.length;
    budget.bytes += chunk.length;
    const isTooMuch = size > maxZipEntryBytes || budget.bytes > maxZipExpandedBytes;
    if (isTooMuch || Date.now() > budget.deadline) throw new PreviewFailure("resource-limit");
    // Stops at the first surplus byte; data that is too short shows only after the last piece, in
    // the comparison with the declared size.
    if (size > expanded) throw new PreviewFailure("invalid-format");
    crc = crc32(chunk, crc);
    xml?.push(chunk);
  };
  const data = file.subarray(entry.start, entry.end);
  if (entry.isDeflated) await inflate(data, budget.deadline, inspect);
  else await slice(data, inspect);
  xml?.finish();
  if (size !== expanded || crc !== entry.crc) throw new PreviewFailure("invalid-format");
  if (isRasterHeader(header) || isCalledImage(name, budget)) validateImageHeader(header);
}

async function slice(data: Buffer, inspect: (chunk: Buffer) => void): Promise<void> {
  for (let at = 0, count = 1; at < data.length; at += SLICE_BYTES, count++) {
    inspect(data.subarray(at, at + SLICE_BYTES));
    // Gives way after 16 slices of 16 KiB, so after each 256 KiB.
    if (count % SLICES_AT_ONCE === 0) await nextTurn();
  }
}

async function inflate(data: Buffer, deadline: number, inspect: (chunk: Buffer) => void): Promise<void> {
  const inflater = createInflateRaw({ chunkSize: SLICE_BYTES });
  const stop = () => inflater.destroy(new PreviewFailure("resource-limit"));
  // The callback looks at the clock only when a piece arrives, so the timer covers an inflater
  // that yields nothing. A deadline already past still gives a delay of 1 ms.
  const timer = setTimeout(stop, Math.max(1, deadline - Date.now()));
  try {
    inflater.end(data);
    for await (const chunk of inflater) inspect(chunk);
  } catch (error) {
    // Errors from zlib mean damaged data, while a failure raised by the callback or the timer
    // keeps its own reason.
    throw error instanceof PreviewFailure ? error : new PreviewFailure("invalid-format");
  } finally {
    clearTimeout(timer);
    inflater.destroy();
  }
}

function isCalledImage(name: string, { imageParts, imageExtensions }: Budget): boolean {
  if (name.endsWith("/")) return false;
  const extension = /\.([^./]+)$/.exec(name)?.[1]?.toLowerCase() ?? "";
  return (
    /(?:^|\/)media\/[^/]+$/i.test(name) ||
    IMAGE_EXTENSIONS.includes(extension) ||
    imageParts.has(name) ||
    imageExtensions.has(extension)
  );
}
