import { randomUUID } from "node:crypto";
import {
  chmodSync,
  closeSync,
  constants,
  copyFileSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  readSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { join, resolve } from "node:path";
import { t } from "../../../shared/language/ui-language.ts";
import { unwrapAttachmentPrompt } from "../../../shared/prompts/attachment-block.ts";
import {
  type AttachmentMime,
  attachmentExtension,
  attachmentKind,
  isImageMime,
  MAX_ANY_ATTACHMENT_BYTES,
  MAX_ATTACHMENT_BYTES,
  maxAttachmentBytes,
  textExtension,
} from "../../../shared/prompts/media-types.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";
import { isBelow } from "../../files/path-containment.ts";
import { flushFile } from "../../files/private-file.ts";
import { writeFailure } from "../../state/state-directory.ts";
import { attachmentDir, attachmentRoot, sweepAttachments } from "./attachment-owners.ts";
import {
  sniffArchiveMime,
  sniffAttachmentMime,
  sniffDocumentMime,
  sniffImageMime,
  sniffTextMime,
  ZIP_NAME_WINDOW,
} from "./content-sniffer.ts";
import { type ImageSize, imageSize } from "./image-size.ts";

export interface StoredAttachment {
  id: string;
  path: string;
  name: string;
  mime: AttachmentMime;
  /** 0 when unknown or not an image. */
  width: number;
  height: number;
  bytes: number;
}

interface AttachmentOptions {
  /** The file's name as the person knows it. */
  name: string;
  id?: string;
}

type AttachmentFailure = "empty" | "too-large" | "unsupported" | "session-full" | "write-failed";

class AttachmentError extends Error {
  readonly reason: AttachmentFailure;

  constructor(reason: AttachmentFailure) {
    super(reason);
    this.reason = reason;
  }
}

const MAX_ATTACHMENTS_PER_SESSION = 200;
const NO_SIZE: ImageSize = { width: 0, height: 0 };
const upkeep = { isSwept: false };

/** Keeps a file for a conversation; `key` is the draft's or the session's id. */
export function writeAttachment(key: string, content: Buffer, options: AttachmentOptions): StoredAttachment {
  if (content.length === 0) throw new AttachmentError("empty");
  if (content.length > MAX_ANY_ATTACHMENT_BYTES) throw new AttachmentError("too-large");
  const mime = sniffAttachmentMime(content);
  if (!mime) throw new AttachmentError("unsupported");
  if (content.length > maxAttachmentBytes(attachmentKind(mime))) throw new AttachmentError("too-large");
  const size = isImageMime(mime) ? imageSize(content, mime) : null;
  return place(key, options, { mime, bytes: content.length, ...(size ?? NO_SIZE) }, (target) =>
    writeFileSync(target, content, { mode: 0o600 }),
  );
}

/** Stores a copy of a file on this machine. A large archive is copied without being read into memory. */
export function writeAttachmentFromPath(
  key: string,
  source: string,
  options: AttachmentOptions,
): StoredAttachment {
  const bytes = orWriteFailed(() => statSync(source).size);
  if (bytes === 0) throw new AttachmentError("empty");
  if (bytes <= MAX_ATTACHMENT_BYTES) {
    return writeAttachment(
      key,
      orWriteFailed(() => readFileSync(source)),
      options,
    );
  }
  if (bytes > MAX_ANY_ATTACHMENT_BYTES) throw new AttachmentError("too-large");
  const probe = orWriteFailed(() => readProbe(source, bytes));
  const mime = sniffImageMime(probe) ?? sniffDocumentMime(probe) ?? sniffArchiveMime(probe);
  if (mime !== "application/zip") {
    throw new AttachmentError(mime || beginsAsText(probe) ? "too-large" : "unsupported");
  }
  return place(key, options, { mime, bytes, ...NO_SIZE }, (target) => {
    copyFileSync(source, target, constants.COPYFILE_FICLONE);
    limitAccess(target, 0o600);
  });
}

/** A stored file with its type; undefined when the path is unknown or the file too large. */
export function attachmentBytes(path: string): { data: Buffer; mime: AttachmentMime } | undefined {
  const file = storedPlace(path);
  if (!isBelowRoot(file)) return undefined;
  try {
    if (statSync(file).size > MAX_ATTACHMENT_BYTES) return undefined;
    const data = readFileSync(file);
    const mime = sniffAttachmentMime(data);
    return mime ? { data, mime } : undefined;
  } catch {
    return undefined;
  }
}

/**
 * Conversations and unsent messages contain the old path when the state folder was moved, for instance with a renamed
 * home folder: finds the file at its present place.
 */
function storedPlace(path: string): string {
  const file = resolve(path);
  const [, inside] = /[\\/]attachments[\\/]([^\\/]+[\\/][^\\/]+)$/.exec(file) ?? [];
  return inside && !isBelowRoot(file) ? join(attachmentRoot(), inside) : file;
}

/** The prompt with the attached files where they are now, for the agent to find them. */
export function withPresentPlaces(prompt: string): string {
  const { request, attachments } = unwrapAttachmentPrompt(prompt);
  let files = prompt.slice(request.length);
  for (const { path } of attachments) {
    const present = storedPlace(path);
    if (isBelowRoot(present) && existsSync(present)) files = files.replace(`- ${path}`, () => `- ${present}`);
  }
  return request + files;
}

export function removeAttachment(path: string): void {
  const file = resolve(path);
  if (!isBelowRoot(file)) return;
  try {
    rmSync(file, { force: true });
  } catch (error) {
    log("attachments", "could not remove attachment:", errorMessage(error));
  }
}

/** The message for the person when a file could not be attached. */
export function attachmentFailureMessage(error: unknown): string {
  const reason = error instanceof AttachmentError ? error.reason : "write-failed";
  const messages: Record<AttachmentFailure, string> = {
    "too-large": t("O arquivo é grande demais.", "That file is too large."),
    unsupported: t(
      "Tipo de arquivo não suportado. Anexe uma imagem, um PDF, um documento do Office, um .zip ou um arquivo de texto.",
      "That file type is not supported. Attach an image, a PDF, an Office document, a .zip or a text file.",
    ),
    empty: t("O arquivo está vazio.", "That file is empty."),
    "session-full": t(
      "Esta sessão já guarda arquivos demais. Comece uma nova sessão.",
      "This session is already holding too many files. Start a new session.",
    ),
    "write-failed": writeFailure(t("Não foi possível anexar o arquivo.", "The file could not be attached."))
      .message,
  };
  return messages[reason];
}

function place(
  key: string,
  options: AttachmentOptions,
  content: Pick<StoredAttachment, "mime" | "bytes" | "width" | "height">,
  write: (target: string) => void,
): StoredAttachment {
  sweepOnce();
  const id = options.id && /^[A-Za-z0-9-]{1,64}$/.test(options.id) ? options.id : randomUUID();
  const folder = attachmentDir(key);
  const { mime, width, height, bytes } = content;
  const extension = attachmentExtension(mime);
  const path = join(folder, `${id}.${mime === "text/plain" ? textExtension(options.name) : extension}`);
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    limitAccess(folder, 0o700);
    if (readdirSync(folder).length >= MAX_ATTACHMENTS_PER_SESSION) throw new AttachmentError("session-full");
    writeOrRemove(path, write);
  } catch (error) {
    if (error instanceof AttachmentError) throw error;
    log("attachments", "could not write attachment:", errorMessage(error));
    throw new AttachmentError("write-failed");
  }
  return { id, path, name: options.name.trim() || `${id}.${extension}`, mime, width, height, bytes };
}

/**
 * Removes an incomplete file: it would take room on a disk that may be full, and count as one of the conversation's
 * files.
 */
function writeOrRemove(path: string, write: (target: string) => void): void {
  try {
    write(path);
    flushFile(path);
  } catch (error) {
    rmSync(path, { force: true });
    throw error;
  }
}

/** Removes abandoned files when a process first stores one. */
function sweepOnce(): void {
  if (upkeep.isSwept) return;
  upkeep.isSwept = true;
  try {
    sweepAttachments();
  } catch (error) {
    log("attachments", "could not sweep:", errorMessage(error));
  }
}

/** The beginning and end of a large file, as far as they are needed to find its type. */
function readProbe(source: string, size: number): Buffer {
  const probe = Buffer.alloc(2 * ZIP_NAME_WINDOW + 1);
  const descriptor = openSync(source, "r");
  try {
    readSync(descriptor, probe, 0, ZIP_NAME_WINDOW, 0);
    readSync(descriptor, probe, ZIP_NAME_WINDOW + 1, ZIP_NAME_WINDOW, size - ZIP_NAME_WINDOW);
  } finally {
    closeSync(descriptor);
  }
  return probe;
}

function beginsAsText(probe: Buffer): boolean {
  const head = probe.subarray(0, ZIP_NAME_WINDOW);
  // The text may be cut in the middle of a character, so only whole lines are checked.
  const wholeLines = head.subarray(0, head.lastIndexOf("\n") + 1);
  return sniffTextMime(wholeLines.length > 0 ? wholeLines : head) !== null;
}

function limitAccess(path: string, mode: number): void {
  try {
    chmodSync(path, mode);
  } catch {
    // Some file systems don't support modes.
  }
}

const isBelowRoot = (path: string) => isBelow(resolve(attachmentRoot()), path);

function orWriteFailed<Result>(run: () => Result): Result {
  try {
    return run();
  } catch {
    throw new AttachmentError("write-failed");
  }
}
