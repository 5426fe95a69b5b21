/*
 * Takes a request of unknown shape and gives back the checked bytes of one document below a
 * session's folder, or an error code. The path must lie below the folder both as written and after
 * links are followed; then the file is opened once and read through that handle. A revision built
 * from file metadata is compared before the read, after it and after the content check, so a
 * change noticed in between ends in an error. Inner steps throw, and `read` turns what they throw
 * into codes.
 */
import { isUtf8 } from "node:buffer";
import type { BigIntStats } from "node:fs";
import { constants } from "node:fs";
import { type FileHandle, open, realpath, stat } from "node:fs/promises";
import { basename, isAbsolute, resolve } from "node:path";
import { isBelow } from "../../host/files/path-containment.ts";
import type { SessionRegistryEntry } from "../../host/sessions/registry-entry.ts";
import type { DocumentPreviewResult, PreviewedDocument } from "../../shared/documents/document-requests.ts";
import {
  canPreviewDocumentPath,
  DOCUMENT_PREVIEW_LIMITS,
  type DocumentKind,
  documentKind,
  type PreviewErrorCode,
  PreviewFailure,
} from "../../shared/documents/documents.ts";
import { asRecord, type JsonRecord } from "../../shared/text/json-values.ts";
import { validatePackage } from "./office-package.ts";
import { isOfficeKind } from "./package-entries.ts";

const MAX_SESSION_ID_CHARS = 512;
const MAX_REVISION_CHARS = 256;
/**
 * The most that one call asks of the file: 150 KiB take at least three reads, of 64, 64 and 22
 * KiB.
 */
const SLICE_BYTES = 64 * 1024;
/** The beginning of Office files in the format before 2007. */
const COMPOUND_FILE = Buffer.from([0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1]);

type ReadPreview =
  (PreviewedDocument & { bytes: Buffer }) | Exclude<DocumentPreviewResult, { status: "ready" }>;

type GetEntry = (sessionId: string) => SessionRegistryEntry | undefined;

/** Reads documents in sessions' folders, a few at a time, and checks them. Never throws. */
export class PreviewReader {
  readonly #getEntry: GetEntry;
  /**
   * Reads in progress. The limit is checked and the count raised with no await between them, so
   * two calls cannot both take the last place.
   */
  #reads = 0;

  constructor(getEntry: GetEntry) {
    this.#getEntry = getEntry;
  }

  async read(params: unknown): Promise<ReadPreview> {
    const request = readRequest(asRecord(params));
    if (!request) return failed("invalid-request");
    const { sessionId, path, revision } = request;
    const kind = documentKind(path);
    if (!kind) return failed("invalid-format");
    if (!canPreviewDocumentPath(path)) return failed("invalid-request");
    if (this.#reads >= DOCUMENT_PREVIEW_LIMITS.maxConcurrentReads) return failed("busy");
    this.#reads += 1;
    try {
      // The `await` is needed: returning the bare promise would lower the count before the read
      // ends, and its rejection would pass by the `catch`.
      return await readTarget(await findTarget(this.#folderOf(sessionId), path), kind, revision);
    } catch (error) {
      return failed(codeOf(error));
    } finally {
      this.#reads -= 1;
    }
  }

  #folderOf(sessionId: string): string {
    const entry = this.#getEntry(sessionId);
    if (!entry) throw new PreviewFailure("unknown-session");
    // Folders of remote sessions are not paths on this computer.
    if (entry.remote || entry.harness || !isAbsolute(entry.cwd))
      throw new PreviewFailure("unavailable-session");
    return entry.cwd;
  }
}

const failed = (code: PreviewErrorCode) => ({ status: "error" as const, code });

/**
 * Undefined when a field is unfit. A null record counts as an empty one and so fails on the
 * session id, while the revision may be left out.
 */
function readRequest(params: JsonRecord | null) {
  const { sessionId, path, revision } = params ?? {};
  const isSession =
    typeof sessionId === "string" &&
    sessionId.trim() !== "" &&
    sessionId.length <= MAX_SESSION_ID_CHARS &&
    !/[\u0000-\u001f\u007f]/.test(sessionId);
  const isRevision =
    revision === undefined || (typeof revision === "string" && revision.length <= MAX_REVISION_CHARS);
  return isSession && typeof path === "string" && isRevision ? { sessionId, path, revision } : undefined;
}

/** A document's name and real path, and the folder that must contain it. */
interface Target {
  root: string;
  path: string;
  realRoot: string;
  realPath: string;
}

async function findTarget(folder: string, name: string): Promise<Target> {
  const root = resolve(folder);
  const path = resolve(root, name);
  // Refuses by name alone, before the disk is touched: `../b.pdf` in `/work/app` becomes
  // `/work/b.pdf`.
  if (!isBelow(root, path)) throw new PreviewFailure("outside-workspace");
  const realRoot = await realpath(root);
  if (!(await stat(path)).isFile()) throw new PreviewFailure("not-file");
  const realPath = await realpath(path);
  // The same check on real paths, since a link below the folder may lead out of it. The root is
  // made real too, or a folder that is itself a link would contain nothing.
  if (!isBelow(realRoot, realPath)) throw new PreviewFailure("outside-workspace");
  return { root, path, realRoot, realPath };
}

async function readTarget(target: Target, kind: DocumentKind, known: unknown): Promise<ReadPreview> {
  // Without blocking, since the file may have been replaced by a pipe.
  const flags = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);
  // Links are already followed here, so O_NOFOLLOW meets one only if the file was replaced by a
  // link since. That gives ELOOP, which `codeOf` turns into `outside-workspace`. A platform
  // without a flag contributes 0.
  const file = await open(target.realPath, flags);
  try {
    const status = await file.stat({ bigint: true });
    if (!status.isFile()) throw new PreviewFailure("not-file");
    const { maxTextBytes, maxFileBytes } = DOCUMENT_PREVIEW_LIMITS;
    // Comes before `readWhole`, which allocates a buffer of this size at once.
    if (status.size > (kind === "csv" ? maxTextBytes : maxFileBytes)) throw new PreviewFailure("too-large");
    const revision = revisionOf(status);
    // The handle tells whether the opened file changed, and the path whether its name now leads to
    // another file.
    const expectSame = async () => {
      const now = revisionOf(await file.stat({ bigint: true }));
      if (now !== revision) throw new PreviewFailure("file-changed");
      await verifyTarget(target, revision);
    };
    await expectSame();
    if (known === revision) return { status: "unchanged", revision };
    const bytes = await readWhole(file, Number(status.size));
    await expectSame();
    await validateContents(bytes, kind, target.path);
    // Checking an Office package is awaited, so the file can change meanwhile.
    await expectSame();
    return { status: "ready", path: target.path, name: basename(target.path), kind, revision, bytes };
  } finally {
    await file.close().catch(() => {});
  }
}

/**
 * Size 1000 becomes `rs` in base 36. The change time is included because a rewrite can put the
 * modification time back.
 */
function revisionOf({ dev, ino, size, mtimeNs, ctimeNs }: BigIntStats): string {
  return [dev, ino, size, mtimeNs, ctimeNs].map((part) => part.toString(36)).join(":");
}

async function verifyTarget({ root, path, realRoot, realPath }: Target, revision: string): Promise<void> {
  const [rootNow, pathNow] = await Promise.all([realpath(root), realpath(path)]);
  const isSame = rootNow === realRoot && pathNow === realPath;
  if (!isSame || revisionOf(await stat(realPath, { bigint: true })) !== revision) {
    throw new PreviewFailure("file-changed");
  }
}

/**
 * A read may bring fewer bytes than asked, so the position advances by what came. Nothing before
 * the expected end means that the file shrank.
 */
async function readWhole(file: FileHandle, size: number): Promise<Buffer> {
  const bytes = Buffer.alloc(size);
  for (let at = 0; at < size; ) {
    const { bytesRead } = await file.read(bytes, at, Math.min(SLICE_BYTES, size - at), at);
    if (bytesRead === 0) throw new PreviewFailure("file-changed");
    at += bytesRead;
  }
  return bytes;
}

/**
 * What is neither Office nor PDF must be UTF-8 without a zero byte.
 */
async function validateContents(bytes: Buffer, kind: DocumentKind, path: string): Promise<void> {
  if (isOfficeKind(kind)) {
    const isLegacy = /\.xls$/i.test(path) && bytes.subarray(0, 8).equals(COMPOUND_FILE);
    if (isLegacy) throw new PreviewFailure("unsupported-format");
    await validatePackage(bytes, kind);
  } else if (kind === "pdf") {
    // `%PDF-1.7` and a line break pass, `%PDF-1.10` does not.
    if (!/^%PDF-\d\.\d(?:\s|$)/.test(bytes.toString("latin1", 0, 16)))
      throw new PreviewFailure("invalid-format");
  } else if (bytes.includes(0) || !isUtf8(bytes)) throw new PreviewFailure("invalid-format");
}

function codeOf(error: unknown): PreviewErrorCode {
  if (error instanceof PreviewFailure) return error.code;
  const { code } = error as NodeJS.ErrnoException;
  if (code === "ENOENT" || code === "ENOTDIR") return "not-found";
  return code === "ELOOP" ? "outside-workspace" : "read-failed";
}
