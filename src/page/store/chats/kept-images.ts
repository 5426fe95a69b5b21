import { effect, type ReadonlySignal, type Signal, signal } from "@preact/signals";
import { type ChatImageUpload, UNSENT_IMAGES } from "../../../shared/chat/chat.ts";
import type { AttachmentReference } from "../../../shared/prompts/attachment-block.ts";
import { attachmentExtension, isImageMime } from "../../../shared/prompts/media-types.ts";
import type { Host } from "../../host/bridge.ts";

/**
 * Stores the images of an unsent message through the host, since they are too large for a draft, which only contains
 * their names. Images that were `kept` before are loaded again.
 */
export function keepImages(
  host: Host,
  images: Signal<readonly ChatImageUpload[]>,
  kept: readonly AttachmentReference[],
): ReadonlySignal<readonly AttachmentReference[]> {
  const names = signal(kept);
  let known: readonly ChatImageUpload[] = [];
  const comeBack = async () => {
    const read = await Promise.all(kept.map((reference) => readImage(host, reference)));
    known = read.flat();
    images.value = [...known, ...images.peek()];
  };
  // The images stay stored, so the next start tries it again.
  if (kept.length > 0) void comeBack().catch(() => undefined);
  effect(() => {
    const now = images.value;
    const added = now.filter((image) => !known.includes(image));
    const gone = known.filter((image) => !now.includes(image));
    known = now;
    if (added.length + gone.length === 0) return;
    names.value = now.map((image) => ({ path: fileOf(image), width: image.width, height: image.height }));
    // The page still has the images.
    host.request("app/chat/keep", { images: added, forgotten: gone.map(fileOf) }).catch(() => undefined);
  });
  return names;
}

const fileOf = ({ id, mime }: ChatImageUpload) => `${id}.${attachmentExtension(mime)}`;

async function readImage(
  host: Host,
  { path, width, height }: AttachmentReference,
): Promise<ChatImageUpload[]> {
  const { dataUrl } = await host.request("app/chat/attachment", { id: UNSENT_IMAGES, file: path });
  const [start = "", dataBase64 = ""] = (dataUrl ?? "").split(",");
  const mime = start.slice("data:".length, -";base64".length);
  const id = path.slice(0, path.lastIndexOf("."));
  return isImageMime(mime) ? [{ id, mime, width, height, dataBase64 }] : [];
}
