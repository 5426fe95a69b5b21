import { check, object, string, twoWay, union, type ValueOf } from "./schema.ts";

export type FileContent = ReadableStream<Uint8Array> | Blob | ArrayBuffer | Uint8Array;

/** Whether a value can be read like a stream of the web platform. */
export function isReadableStream(value: unknown): value is ReadableStream<Uint8Array> {
  const stream = (typeof value === "object" && value !== null ? value : {}) as Record<string, unknown>;
  return ["getReader", "cancel", "tee"].every((method) => typeof stream[method] === "function");
}

/** Whether a value is a blob or a file, or behaves as one. */
export function isBlobLike(value: unknown): value is Blob {
  if (value instanceof Blob) return true;
  const blob = (typeof value === "object" && value !== null ? value : {}) as Record<string, unknown>;
  return (
    typeof blob.stream === "function" &&
    typeof blob.arrayBuffer === "function" &&
    typeof blob.size === "number"
  );
}

const isContent = (value: unknown) =>
  value instanceof Uint8Array || value instanceof ArrayBuffer || isReadableStream(value) || isBlobLike(value);

/** The body of an answer as it arrives. */
export const byteStream = check<ReadableStream<Uint8Array>>("expected a byte stream", isReadableStream);
/** What can be sent as bytes. */
export const fileContent = check<FileContent>("expected a byte stream, a blob or bytes", isContent);
export const blob = check<Blob>("expected a Blob, File or Blob-like object", isBlobLike);

/** A file to upload, by its name and content. */
export const file = object({ fileName: string, content: fileContent });
export type FileRecord = ValueOf<typeof file>;

/** A file field of a form: a record, or a `File` as the platform has it. */
export const upload = twoWay(file, union(file, blob));

/** Everything that a stream gives, in one buffer. */
export function readableStreamToArrayBuffer(stream: ReadableStream<Uint8Array>): Promise<ArrayBuffer> {
  return new Response(stream).arrayBuffer();
}

/** A blob of the platform with the content and type of one that only behaves like it. */
export async function normalizeBlob(value: Blob): Promise<Blob> {
  return value instanceof Blob
    ? value
    : new Blob([await (value as Blob).arrayBuffer()], { type: (value as Blob).type });
}

/** A blob of these bytes, with this content type. */
export function bytesToBlob(content: Uint8Array | ArrayBuffer | Blob, type: string): Blob {
  return new Blob([content as Uint8Array<ArrayBuffer>], { type });
}

/** Adds a file to a form under its name. A blob without one is refused before the request leaves. */
export async function appendFile(form: FormData, field: string, value: Blob | FileRecord): Promise<void> {
  if (isBlobLike(value)) {
    const { name } = value as Partial<File>;
    if (name === undefined) form.append(field, await normalizeBlob(value));
    else form.append(field, await normalizeBlob(value), name);
    return;
  }
  const type = getContentTypeFromFileName(value.fileName) ?? "application/octet-stream";
  form.append(field, bytesToBlob(await bytesOf(value.content), type), value.fileName);
}

async function bytesOf(content: FileContent): Promise<Uint8Array | ArrayBuffer | Blob> {
  if (isReadableStream(content)) return readableStreamToArrayBuffer(content);
  return isBlobLike(content) ? normalizeBlob(content) : content;
}

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  aac: "audio/aac",
  avif: "image/avif",
  bmp: "image/bmp",
  css: "text/css",
  csv: "text/csv",
  doc: "application/msword",
  docx: "application/vnd.openxmlformats-officedocument.wordprocessingml.document",
  flac: "audio/flac",
  gif: "image/gif",
  gz: "application/gzip",
  htm: "text/html",
  html: "text/html",
  jpeg: "image/jpeg",
  jpg: "image/jpeg",
  js: "text/javascript",
  json: "application/json",
  jsonl: "application/jsonl",
  m4a: "audio/mp4",
  md: "text/markdown",
  mp3: "audio/mpeg",
  mp4: "video/mp4",
  odt: "application/vnd.oasis.opendocument.text",
  ogg: "audio/ogg",
  pdf: "application/pdf",
  png: "image/png",
  ppt: "application/vnd.ms-powerpoint",
  pptx: "application/vnd.openxmlformats-officedocument.presentationml.presentation",
  rtf: "application/rtf",
  svg: "image/svg+xml",
  tar: "application/x-tar",
  txt: "text/plain",
  wav: "audio/wav",
  webm: "video/webm",
  webp: "image/webp",
  xls: "application/vnd.ms-excel",
  xlsx: "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet",
  xml: "application/xml",
  yaml: "application/yaml",
  yml: "application/yaml",
  zip: "application/zip",
};

/** The content type that a file name's extension stands for, if it is a known one. */
export function getContentTypeFromFileName(fileName: string): string | null {
  const extension = /\.(\w+)$/.exec(fileName)?.[1]?.toLowerCase() ?? "";
  return Object.hasOwn(CONTENT_TYPES, extension) ? (CONTENT_TYPES[extension] ?? null) : null;
}
