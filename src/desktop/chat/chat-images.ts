/*
 * Keeps the pictures of a conversation as files in its image folder and reads them back, as bytes
 * or as data URLs. A batch is saved one picture at a time, and when one fails, those before it are
 * deleted again. Loading and removing join a name to the folder only if it is a single path
 * segment.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { log } from "../../host/diagnostics/log.ts";
import { flushFile } from "../../host/files/private-file.ts";
import { sniffImageMime } from "../../host/sessions/attachments/content-sniffer.ts";
import type { ChatImage, ChatImageUpload } from "../../shared/chat/chat.ts";
import { attachmentExtension } from "../../shared/prompts/media-types.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { imageFolder, isPathSegment } from "./conversations-folder.ts";

/** Stores all images of a message, or none: then it answers undefined. */
export function saveImages(
  conversationId: string,
  uploads: readonly ChatImageUpload[],
): ChatImage[] | undefined {
  const saved: ChatImage[] = [];
  try {
    // Each record is added as soon as its file is stored: if the third of three pictures fails,
    // the catch block still knows the first two.
    for (const upload of uploads) saved.push(saveImage(conversationId, upload));
    return saved;
  } catch (error) {
    log("chat", "could not store an image:", errorMessage(error));
    removeImages(conversationId, saved);
    return undefined;
  }
}

function saveImage(conversationId: string, upload: ChatImageUpload): ChatImage {
  const folder = imageFolder(conversationId);
  const { id, mime, width, height, dataBase64 } = upload;
  const data = Buffer.from(dataBase64, "base64");
  if (!folder || data.length === 0) throw new Error("There is nothing to store.");
  const file = `${id}.${attachmentExtension(mime)}`;
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, file), data, { mode: 0o600 });
  // This comes before the record is returned, and so before a message that names the file can be
  // logged.
  flushFile(join(folder, file));
  return { id, file, mime, width, height, bytes: data.length };
}

export function loadImage(conversationId: string, file: string): Buffer | undefined {
  const folder = imageFolder(conversationId);
  if (!folder || !isPathSegment(file)) return undefined;
  try {
    return readFileSync(join(folder, file));
  } catch {
    // The file was removed; the code that wants to show it reports that.
    return undefined;
  }
}

/**
 * The media type comes from the bytes, not from the file's extension. If none is recognised, there
 * is no URL.
 */
export function imageDataUrl(image: Buffer): string | null {
  const mime = sniffImageMime(image);
  return mime && `data:${mime};base64,${image.toString("base64")}`;
}

export function removeImages(conversationId: string, images: readonly Pick<ChatImage, "file">[]): void {
  const folder = imageFolder(conversationId);
  for (const { file } of images) {
    // With force, a file that is already gone is no error, so removing twice does no harm.
    if (folder && isPathSegment(file)) rmSync(join(folder, file), { force: true });
  }
}
