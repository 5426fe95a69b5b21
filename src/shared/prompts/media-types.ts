/**
 * Sorts attachments into kinds by MIME type, and gives each kind its size limit and each listed
 * type its file extension. The exported types, the guards and the merged map derive from these
 * tables, so a new entry reaches them all at once. The list of extensions barred from texts is
 * kept by hand and has to follow the tables.
 */
const IMAGES = {
  "image/png": "png",
  "image/jpeg": "jpg",
  "image/webp": "webp",
  "image/gif": "gif",
} as const;
const DOCUMENTS = {
  "application/pdf": "pdf",
  "application/vnd.openxmlformats-officedocument.wordprocessingml.document": "docx",
  "application/vnd.openxmlformats-officedocument.presentationml.presentation": "pptx",
  "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet": "xlsx",
} as const;
const ARCHIVES = { "application/zip": "zip" } as const;
const EXTENSIONS = { ...IMAGES, ...DOCUMENTS, ...ARCHIVES, "text/plain": "txt" } as const;

export type ImageMime = keyof typeof IMAGES;
export type DocumentMime = keyof typeof DOCUMENTS;
export type AttachmentMime = keyof typeof EXTENSIONS;
type AttachmentKind = "image" | "document" | "archive" | "text";

export const MAX_ATTACHMENT_BYTES = 10 * 1024 * 1024;
const MAX_ARCHIVE_BYTES = 200 * 1024 * 1024;
/** The limit as long as a file's type is unknown. */
export const MAX_ANY_ATTACHMENT_BYTES = Math.max(MAX_ATTACHMENT_BYTES, MAX_ARCHIVE_BYTES);

/** Extensions of types other than text. */
const TYPED_EXTENSIONS: readonly string[] = [
  "png",
  "jpg",
  "jpeg",
  "webp",
  "gif",
  "pdf",
  "docx",
  "pptx",
  "xlsx",
  "zip",
];

/**
 * Looks at own keys only; with `in`, an inherited name such as "toString" would pass as a type.
 */
export const isImageMime = (mime: string): mime is ImageMime => Object.hasOwn(IMAGES, mime);
const isDocumentMime = (mime: string): mime is DocumentMime => Object.hasOwn(DOCUMENTS, mime);
const isArchiveMime = (mime: string) => Object.hasOwn(ARCHIVES, mime);

export function attachmentExtension(mime: AttachmentMime): string {
  return EXTENSIONS[mime];
}

/**
 * A type in none of the tables counts as text, so "video/mp4" gives "text" just as "text/plain"
 * does.
 */
export function attachmentKind(mime: string): AttachmentKind {
  if (isImageMime(mime)) return "image";
  if (isDocumentMime(mime)) return "document";
  return isArchiveMime(mime) ? "archive" : "text";
}

export function maxAttachmentBytes(kind: AttachmentKind): number {
  return kind === "archive" ? MAX_ARCHIVE_BYTES : MAX_ATTACHMENT_BYTES;
}

/** The extension for a stored text: its own, unless that belongs to another type. */
export function textExtension(name: string): string {
  // Separators can't follow the dot, so "a.b/c" has no extension and gives "txt". "notes.MD" gives
  // "md", and "photo.JPEG" gives "txt".
  const extension = /\.([^./\\]*)$/.exec(name)?.[1]?.toLowerCase() ?? "";
  return /^[a-z0-9_-]{1,16}$/.test(extension) && !TYPED_EXTENSIONS.includes(extension) ? extension : "txt";
}
