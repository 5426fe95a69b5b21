export type DocumentKind = "pdf" | "xlsx" | "docx" | "pptx" | "csv";

const KINDS: Record<string, DocumentKind> = {
  pdf: "pdf",
  xlsx: "xlsx",
  xlsm: "xlsx",
  xls: "xlsx",
  docx: "docx",
  pptx: "pptx",
  csv: "csv",
  tsv: "csv",
};
const MAX_PATH_CHARS = 4096;

/** By its last extension. */
export function documentKind(path: string): DocumentKind | undefined {
  const extension = /\.([a-z0-9]+)$/i.exec(path)?.[1]?.toLowerCase() ?? "";
  return Object.hasOwn(KINDS, extension) ? KINDS[extension] : undefined;
}

/** Whether the path can be a document on the disk, and not another machine or a web address. */
export function canPreviewDocumentPath(path: string): boolean {
  return (
    path.length <= MAX_PATH_CHARS &&
    !/[\u0000-\u001f\u007f-\u009f]/.test(path) &&
    !/^[/\\]{2}/.test(path) &&
    (!/^[a-z][a-z0-9+.-]*:/i.test(path) || /^[a-z]:[/\\]/i.test(path)) &&
    documentKind(path) !== undefined
  );
}

const MIB = 1024 * 1024;

export const DOCUMENT_PREVIEW_LIMITS = Object.freeze({
  /** Limit for PDF and Office files. */
  maxFileBytes: 25 * MIB,
  /** Limit for tables in plain text. */
  maxTextBytes: 8 * MIB,
  maxZipEntries: 4096,
  maxZipEntryBytes: 16 * MIB,
  maxZipExpandedBytes: 64 * MIB,
  maxXmlElements: 500_000,
  maxXmlTokenBytes: 64 * 1024,
  maxSheetCells: 250_000,
  maxSheetRows: 100_000,
  maxSheetColumns: 1024,
  maxSlides: 500,
  maxImagePixels: 16_000_000,
  maxImageHeaderBytes: 256 * 1024,
  maxInflateMs: 5000,
  maxConcurrentReads: 2,
});

/** Why a document is not shown. */
export type PreviewErrorCode =
  | "invalid-request"
  | "invalid-format"
  | "unsupported-format"
  | "busy"
  | "unknown-session"
  | "unavailable-session"
  | "outside-workspace"
  | "not-file"
  | "not-found"
  | "too-large"
  | "file-changed"
  | "resource-limit"
  | "read-failed";

/** Thrown by a check that refuses a document, with the reason as a code. */
export class PreviewFailure extends Error {
  override name = "PreviewFailure";
  readonly code: PreviewErrorCode;

  constructor(code: PreviewErrorCode) {
    super(code);
    this.code = code;
  }
}
