import { batch } from "@preact/signals";
import { fileLabel } from "../../../shared/activity-texts/tool-texts.ts";
import type { AttachmentReference } from "../../../shared/prompts/attachment-block.ts";
import { MAX_ATTACHMENT_BYTES } from "../../../shared/prompts/media-types.ts";
import type { StoredImage } from "../../../shared/prompts/stored-image.ts";
import { nameSessionReferences } from "../../../shared/sessions/session-references.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import type { Host } from "../../host/bridge.ts";
import { text } from "../../language.ts";
import type { Session } from "../session/session.ts";

export const attachmentName = ({ name, path }: AttachmentReference) => name ?? fileLabel(path);

/** A name for a request: its text, or the names of its files if it has no text. */
export function requestName(request: { text: string; attachments?: readonly AttachmentReference[] }): string {
  return nameSessionReferences(request.text) || (request.attachments ?? []).map(attachmentName).join(", ");
}

/** Adds attachments to what is being written. */
export type Add = (attached: readonly AttachmentReference[]) => void;

/** Adds files to the unsent request of a session, or as `add` does; answers why some could not be added. */
export function attachFiles(
  host: Host,
  session: Session,
  files: readonly File[],
  add: Add = (attached) => {
    const writing = session.writing.peek();
    session.writing.value = { ...writing, attachments: [...writing.attachments, ...attached] };
  },
): Promise<string[]> {
  const storeAll = async () => {
    const results = await Promise.allSettled(files.map((file) => store(host, session, file)));
    batch(() => {
      add(results.flatMap((result) => (result.status === "fulfilled" ? result.value : [])));
      session.attaching.value = session.attaching.peek().filter((other) => other !== attaching);
    });
    return results.flatMap((result, index) =>
      result.status === "rejected" ? `${files[index]?.name}: ${errorMessage(result.reason)}` : [],
    );
  };
  const problems = storeAll();
  const attaching = {
    names: files.map(({ name }) => name),
    done: problems.then(({ length }) => length === 0),
  };
  session.attaching.value = [...session.attaching.peek(), attaching];
  return problems;
}

async function store(host: Host, session: Session, file: File): Promise<AttachmentReference> {
  // A new session takes over the files of its draft.
  const target = { key: session.id.peek() ?? session.draftId, name: file.name };
  const answer = await host.request("app/agent/attach", { ...target, ...(await contentOf(host, file)) });
  if ("error" in answer) throw new Error(answer.error);
  const { path, width, height, name } = answer.attachment;
  return { path, width, height, name };
}

/** A large file is read by the host itself, from its path. */
async function contentOf(host: Host, file: File): Promise<{ sourcePath: string } | { dataBase64: string }> {
  if (file.size <= MAX_ATTACHMENT_BYTES) return { dataBase64: await readBase64(file) };
  const sourcePath = await host.filePath(file);
  if (sourcePath === "") throw new Error(text("O arquivo é grande demais.", "That file is too large."));
  return { sourcePath };
}

/** The whole `data:` address of an image from the host; null when it no longer exists. */
export async function imageAddress(host: Host, { dataUrl, bytesId }: StoredImage): Promise<string | null> {
  if (bytesId === undefined) return dataUrl;
  const bytes = host.takeBytes(bytesId);
  return bytes ? `${dataUrl}${await readBase64(new Blob([bytes]))}` : null;
}

export function readBase64(file: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result).replace(/^[^,]*,/, ""));
    // A folder looks like a file until it is read.
    reader.onerror = () =>
      reject(
        new Error(
          text(
            "Não foi possível ler. Pastas não podem ser anexadas.",
            "It could not be read. Folders can't be attached.",
          ),
        ),
      );
    reader.readAsDataURL(file);
  });
}
