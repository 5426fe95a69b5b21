import { useEffect, useState } from "preact/hooks";
import type { StoredImage } from "../../shared/prompts/stored-image.ts";
import type { Host } from "../host/bridge.ts";
import { imageAddress } from "../store/conversation/attachments.ts";
import { useWorkbench } from "../store/workbench.ts";

/**
 * The image as a `data:` address; null when the host no longer has it, undefined until it has answered. It is asked for
 * again when `name` is another.
 */
export function useStoredImage(
  name: string,
  ask: (host: Host) => Promise<StoredImage>,
): string | null | undefined {
  const { host } = useWorkbench();
  const [address, setAddress] = useState<string | null>();
  useEffect(() => {
    let isWanted = true;
    const show = (found: string | null) => {
      if (isWanted) setAddress(found);
    };
    ask(host)
      .then((image) => imageAddress(host, image))
      .then(show, () => show(null));
    return () => {
      isWanted = false;
    };
  }, [host, name]);
  return address;
}
