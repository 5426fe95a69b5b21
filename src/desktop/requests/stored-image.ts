import { sniffImageMime } from "../../host/sessions/attachments/content-sniffer.ts";
import type { StoredImage } from "../../shared/prompts/stored-image.ts";
import type { Page } from "../../shell/contract.ts";

const LARGE_BYTES = 32_768;

/**
 * An image for a page. A large one comes apart from the messages, which it would hold up for a second or more, unless the
 * browser can't read the temporary file for it.
 */
export async function storedImage(page: object, image: Buffer | undefined): Promise<StoredImage> {
  const mime = image && sniffImageMime(image);
  if (!mime) return { dataUrl: null };
  const beginning = `data:${mime};base64,`;
  const sent = image.length < LARGE_BYTES ? undefined : (page as Page).sendBytes(image);
  const bytesId = await sent?.catch(() => undefined);
  return bytesId === undefined
    ? { dataUrl: beginning + image.toString("base64") }
    : { dataUrl: beginning, bytesId };
}
