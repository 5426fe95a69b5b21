/*
 * Unpacks an archive held in memory. The end record is searched from the back, it leads to the
 * central directory, and each entry there leads to its local header and data. Names and sizes are
 * taken from the central directory, and all entries are listed before the first is unpacked.
 * Limits apply to the number of files, to each entry and to the sum.
 */
import { inflateRawSync } from "node:zlib";
import { t } from "../../shared/language/ui-language.ts";

// Archives of one disk, with their entries stored or deflated. Lenient about their structure, strict about sizes.

const END_SIGNATURE = 0x06054b50;
/**
 * Without its comment, so this is also the least an archive can measure.
 */
const END_BYTES = 22;
/** The end record may be followed by a comment of up to this length. */
const MAX_COMMENT_BYTES = 0xffff;
const CENTRAL_SIGNATURE = 0x02014b50;
/**
 * The fixed part; name, extra field and comment follow it.
 */
const CENTRAL_BYTES = 46;
const LOCAL_SIGNATURE = 0x04034b50;
const LOCAL_BYTES = 30;
/**
 * Holds for the compressed size as well as for the unpacked one.
 */
const MAX_ENTRY_BYTES = 10 * 1024 * 1024;
const STORED = 0;
const DEFLATED = 8;
const LIMITS = { files: 100, totalBytes: 20 * 1024 * 1024 };

export interface ZipFile {
  /** With "/" between its parts; otherwise as the archive has it. */
  name: string;
  /**
   * Memory of its own, not a view into the archive.
   */
  data: Buffer;
}

interface Entry {
  name: string;
  method: number;
  compressedSize: number;
  size: number;
  localOffset: number;
  isLink: boolean;
}

/** The files of an archive, without its folders. Throws for one that is damaged, too large or holds links. */
export function readZipFiles(archive: Buffer, limits = LIMITS): ZipFile[] {
  const files = entriesOf(archive).filter(({ name }) => !name.endsWith("/"));
  if (files.length > limits.files) {
    throw new Error(t("O bundle tem arquivos demais.", "The bundle contains too many files."));
  }
  // Counts bytes really unpacked, not the declared sizes, and stops at the first entry that
  // exceeds the limit.
  let total = 0;
  return files.map((entry) => {
    if (entry.isLink) {
      throw new Error(
        t("Links simbólicos não são permitidos em habilidades.", "Symbolic links are not allowed in skills."),
      );
    }
    const data = readData(archive, entry);
    total += data.length;
    if (total > limits.totalBytes) throw bundleTooLarge();
    return { name: entry.name.replaceAll("\\", "/"), data };
  });
}

/**
 * A function, so that the text is in the language of the moment.
 */
export const bundleTooLarge = () =>
  new Error(t("O bundle da habilidade é grande demais.", "The skill bundle is too large."));

function entriesOf(archive: Buffer): Entry[] {
  const end = findEnd(archive);
  const count = archive.readUInt16LE(end + 10);
  let at = archive.readUInt32LE(end + 16);
  // These largest values mean that the real ones stand in a zip64 record.
  if (at === 0xffffffff || count === 0xffff) throw invalid("zip64 não suportado", "zip64 not supported");
  // `at` moves from header to header, so the entries must be read in order.
  return Array.from({ length: count }, () => {
    if (!standsAt(archive, at, CENTRAL_BYTES, CENTRAL_SIGNATURE)) {
      throw invalid("diretório central corrompido", "corrupt central directory");
    }
    const nameLength = archive.readUInt16LE(at + 28);
    const nameStart = at + CENTRAL_BYTES;
    // The upper half of the external attributes holds the Unix mode, whose top four bits give the
    // file type: 0xa1ff & 0xf000 is 0xa000, a symbolic link.
    const entry = {
      name: archive.toString("utf8", nameStart, nameStart + nameLength),
      method: archive.readUInt16LE(at + 10),
      compressedSize: archive.readUInt32LE(at + 20),
      size: archive.readUInt32LE(at + 24),
      localOffset: archive.readUInt32LE(at + 42),
      isLink: ((archive.readUInt32LE(at + 38) >>> 16) & 0xf000) === 0xa000,
    };
    // All three parts after the fixed one vary in length; the next header follows them directly.
    at = nameStart + nameLength + archive.readUInt16LE(at + 30) + archive.readUInt16LE(at + 32);
    return entry;
  });
}

function findEnd(archive: Buffer): number {
  if (archive.length < END_BYTES) throw invalid("arquivo curto demais", "file too short");
  const last = archive.length - END_BYTES;
  // Goes backwards from the last place where the record fits, so an archive without a comment is
  // found at once.
  for (let at = last; at >= Math.max(0, last - MAX_COMMENT_BYTES); at--) {
    if (archive.readUInt32LE(at) === END_SIGNATURE) return at;
  }
  throw invalid("fim do diretório central não encontrado", "end of central directory not found");
}

function readData(archive: Buffer, { name, method, compressedSize, size, localOffset }: Entry): Buffer {
  // Refuses by the declared sizes, before any work is done.
  if (size > MAX_ENTRY_BYTES || compressedSize > MAX_ENTRY_BYTES) {
    throw new Error(
      t(`Entrada "${name}" grande demais para ser lida.`, `Entry "${name}" is too large to read.`),
    );
  }
  if (!standsAt(archive, localOffset, LOCAL_BYTES, LOCAL_SIGNATURE)) {
    throw invalid("cabeçalho local ausente", "missing local header");
  }
  // The local header has its own lengths, and its extra field may differ from the central one.
  const names = archive.readUInt16LE(localOffset + 26) + archive.readUInt16LE(localOffset + 28);
  const start = localOffset + LOCAL_BYTES + names;
  // `subarray` would silently return fewer bytes instead of failing.
  if (start + compressedSize > archive.length) throw invalid("dados truncados", "truncated data");
  const data = archive.subarray(start, start + compressedSize);
  if (method === STORED) return Buffer.from(data);
  // The declared size may be false, so the output is limited again while inflating.
  if (method === DEFLATED) return inflateRawSync(data, { maxOutputLength: MAX_ENTRY_BYTES });
  throw new Error(
    t(`Compressão não suportada (método ${method}).`, `Unsupported compression (method ${method}).`),
  );
}

/**
 * The length is compared first, since reading past the end would throw a plain range error.
 */
const standsAt = (archive: Buffer, at: number, length: number, signature: number) =>
  at + length <= archive.length && archive.readUInt32LE(at) === signature;

const invalid = (pt: string, en: string) =>
  new Error(t(`Arquivo ZIP inválido: ${pt}.`, `Invalid ZIP file: ${en}.`));
