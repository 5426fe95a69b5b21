import { batch, computed, effect, type ReadonlySignal, signal } from "@preact/signals";
import { type ChatImageUpload, UNSENT_IMAGES } from "../../../shared/chat/chat.ts";
import type { AttachmentReference } from "../../../shared/prompts/attachment-block.ts";
import { attachmentExtension, isImageMime } from "../../../shared/prompts/media-types.ts";
import type { Host } from "../../host/bridge.ts";
import { imageAddress } from "../conversation/attachments.ts";
import type { Chat } from "./chat.ts";

/** The disk may have room again by then. */
const AGAIN_AFTER_MS = 3000;

/**
 * Stores the images of unsent messages through the host, since they are too large for a draft, which only contains
 * their names. Images that were `kept` before are loaded again.
 */
export function keepImages(
  host: Host,
  { images, sentImages }: Pick<Chat, "images" | "sentImages">,
  kept: readonly AttachmentReference[],
): ReadonlySignal<readonly AttachmentReference[]> {
  const unread = signal(kept);
  let stored: readonly ChatImageUpload[] = [];
  const attempts = signal(0);
  const comeBack = async () => {
    const read = (await Promise.all(kept.map((reference) => readImage(host, reference)))).flat();
    stored = [...stored, ...read];
    batch(() => {
      images.value = [...read, ...images.peek()];
      unread.value = [];
    });
  };
  // The images stay stored, so the next start tries it again.
  if (kept.length > 0) void comeBack().catch(() => undefined);
  effect(() => {
    attempts.value;
    const now = [...sentImages.value, ...images.value];
    const added = now.filter((image) => !stored.includes(image));
    const gone = stored.filter((image) => !now.includes(image));
    stored = now;
    if (added.length + gone.length === 0) return;
    host.request("app/chat/keep", { images: added, forgotten: gone.map(fileOf) }).catch(() => {
      // The page still has the images.
      setTimeout(() => {
        stored = stored.filter((image) => !added.includes(image));
        attempts.value++;
      }, AGAIN_AFTER_MS);
    });
  });
  return computed(() => [...unread.value, ...images.value.map(keptAs)]);
}

const fileOf = ({ id, mime }: ChatImageUpload) => `${id}.${attachmentExtension(mime)}`;

/** How a draft refers to the stored image. */
export const keptAs = (image: ChatImageUpload): AttachmentReference => ({
  path: fileOf(image),
  width: image.width,
  height: image.height,
});

async function readImage(
  host: Host,
  { path, width, height }: AttachmentReference,
): Promise<ChatImageUpload[]> {
  const image = await host.request("app/chat/attachment", { id: UNSENT_IMAGES, file: path });
  const [start = "", dataBase64 = ""] = ((await imageAddress(host, image)) ?? "").split(",");
  const mime = start.slice("data:".length, -";base64".length);
  const id = path.slice(0, path.lastIndexOf("."));
  return isImageMime(mime) ? [{ id, mime, width, height, dataBase64 }] : [];
}
