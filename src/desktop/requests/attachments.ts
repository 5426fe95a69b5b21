/*
 * Answers a page's requests to show, attach, copy and save images and files. Attaching writes to
 * the folder of one conversation, either from base64 data or, for large files, from a path on this
 * machine, and may then remove the file it replaces. Saving finds the bytes in the attachment
 * store or the chat, then asks for a destination through the shell. Expected failures come back as
 * values: attaching returns an error text, and saving shows a dialog and returns flags.
 */
import { statSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { basename, dirname, resolve } from "node:path";
import { log } from "../../host/diagnostics/log.ts";
import { attachmentDir } from "../../host/sessions/attachments/attachment-owners.ts";
import {
  attachmentBytes,
  attachmentFailureMessage,
  removeAttachment,
  type StoredAttachment,
  writeAttachment,
  writeAttachmentFromPath,
} from "../../host/sessions/attachments/attachment-store.ts";
import { sniffImageMime } from "../../host/sessions/attachments/content-sniffer.ts";
import { t } from "../../shared/language/ui-language.ts";
import { attachmentExtension, MAX_ATTACHMENT_BYTES } from "../../shared/prompts/media-types.ts";
import type { Requests } from "../../shared/protocol/requests.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { asString, type JsonRecord, str } from "../../shared/text/json-values.ts";
import type { Shell } from "../../shell/contract.ts";
import { storedImage } from "./stored-image.ts";

interface AttachmentServices {
  shell: Pick<Shell, "dialogs" | "system" | "windows">;
  /** An image of a chat conversation, where there is chat. */
  chatImage?: (conversationId: string, file: string) => Buffer | undefined;
}

/**
 * The keys are the request names. Using satisfies checks them against Requests while callers keep
 * the exact type of each handler.
 */
export function attachmentRequests({ shell, chatImage }: AttachmentServices) {
  return {
    "app/agent/attachment": (params: JsonRecord, page: object) =>
      storedImage(page, attachmentBytes(str(params.path))?.data),
    "app/agent/attach": (params: JsonRecord) => {
      try {
        return { attachment: attach(params) };
      } catch (error) {
        // A throw from reading, checking or writing ends up here, so the page gets a message
        // instead of a rejected request.
        return { error: attachmentFailureMessage(error) };
      }
    },
    "app/image/copy": async (params: JsonRecord) => ({
      ok: await shell.system.copyImage(Buffer.from(str(params.dataBase64), "base64")),
    }),
    "app/image/save": async (params: JsonRecord) => {
      const { path, conversationId, file } = params;
      // A path takes precedence, and the chat is not tried if that path yields nothing. Without a
      // chat service the image is undefined, which saveImage reports as a failure.
      const image = asString(path)
        ? attachmentBytes(str(path))?.data
        : chatImage?.(str(conversationId), str(file));
      // Only the last path segment is offered, so a full stored path becomes a plain file name.
      return saveImage(shell, image, basename(str(params.name) || str(path) || str(file)) || "image");
    },
  } satisfies Requests;
}

/**
 * Writes the new file before removing the old one, so a failed write leaves the replaced
 * attachment in place.
 */
function attach(params: JsonRecord): StoredAttachment {
  const key = str(params.key);
  const id = asString(params.id);
  const options = { name: str(params.name), ...(id && { id }) };
  const source = asString(params.sourcePath);
  const attachment = source
    ? attachLargeFile(key, source, options)
    : writeAttachment(key, Buffer.from(str(params.dataBase64), "base64"), options);
  // Resolving first collapses any "..", so the folder comparison below sees where the path really
  // leads. The new file's own path is excluded because attaching again under the same id can
  // overwrite it in place.
  const replaced = asString(params.replaces) && resolve(str(params.replaces));
  // Removes only files of the same conversation, whatever the path says.
  if (replaced && replaced !== attachment.path && dirname(replaced) === resolve(attachmentDir(key))) {
    removeAttachment(replaced);
  }
  return attachment;
}

/** Small files have to come as data, so that a page can't have any file of the machine read. */
function attachLargeFile(key: string, source: string, options: { name: string; id?: string }) {
  // A file of exactly the limit is refused too. A missing file makes statSync throw, which reaches
  // the page as an attachment error.
  if (statSync(source).size <= MAX_ATTACHMENT_BYTES) throw new Error("The file has to be sent as data.");
  return writeAttachmentFromPath(key, source, options);
}

/**
 * Both flags false means a failure the person has already been told about; canceled is true only
 * when they closed the dialog without choosing.
 */
async function saveImage(
  shell: AttachmentServices["shell"],
  image: Buffer | undefined,
  name: string,
): Promise<{ ok: boolean; canceled: boolean }> {
  // Looked up once, so the save dialog and a later error message appear over the same window. With
  // none focused, the option is left out.
  const focused = shell.windows().find((window) => window.focused);
  const over = focused ? { over: focused } : {};
  const fail = (text: string) => {
    const title = t("Não foi possível salvar a imagem", "The image could not be saved");
    // Not awaited, so the request is answered while the message is still open; if the dialog
    // itself fails, that is ignored.
    void shell.dialogs.message({ title, text, ...over }).catch(() => {});
    return { ok: false, canceled: false };
  };
  // Checked before the save dialog, so nobody picks a destination for an image that can't be read.
  if (!image) {
    return fail(
      t(
        "O arquivo pode ter sido movido ou apagado desde que a mensagem foi enviada.",
        "The file may have been moved or deleted since the message was sent.",
      ),
    );
  }
  const title = t("Salvar imagem", "Save image");
  const chosen = await shell.dialogs.saveFile({
    title,
    name,
    extension: offeredExtension(name, image),
    ...over,
  });
  if (!chosen) return { ok: false, canceled: true };
  try {
    await writeFile(chosen, image);
    return { ok: true, canceled: false };
  } catch (error) {
    log("images", "could not save image:", errorMessage(error));
    // The person sees the system's own reason, such as ENOENT when the chosen folder doesn't
    // exist.
    return fail(errorMessage(error));
  }
}

/** The extension of the name, unless the image is of another type. */
function offeredExtension(name: string, image: Buffer): string {
  // Without a dot, lastIndexOf gives -1 and the slice starts at 0, so "shot" yields "shot"; a
  // recognised type overrides it below.
  const named = name.slice(name.lastIndexOf(".") + 1).toLowerCase();
  const mime = sniffImageMime(image);
  const sniffed = mime && attachmentExtension(mime);
  // Both spellings mean the same type, so "photo.jpeg" keeps its own instead of being offered as
  // "jpg".
  if (sniffed === "jpg" && named === "jpeg") return named;
  // The content wins over the name: JPEG bytes called "shot.png" are offered as "jpg". The name
  // counts only when the type is not recognised.
  return sniffed || named || "png";
}
