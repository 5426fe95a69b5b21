import { useEffect, useState } from "preact/hooks";
import type { AttachmentReference } from "../../../../shared/prompts/attachment-block.ts";
import { attachmentName } from "../../../store/conversation/attachments.ts";
import { useWorkbench } from "../../../store/workbench.ts";
import { Picture } from "../../../ui/conversation/picture.tsx";

/** The host names a stored file by its content's type, not by the person's name for it. */
export const isImage = ({ path }: AttachmentReference) => /\.(?:png|jpg|webp|gif)$/.test(path);

export function AttachedPicture({ attachment }: { attachment: AttachmentReference }) {
  const { host } = useWorkbench();
  const { path, width, height } = attachment;
  return (
    <Picture
      name={attachmentName(attachment)}
      width={width}
      height={height}
      address={useStoredImage(path)}
      copy={async (dataBase64) => (await host.request("app/image/copy", { dataBase64 })).ok}
      // The host itself reports a failure.
      save={() => void host.request("app/image/save", { path, name: attachmentName(attachment) })}
    />
  );
}

/** The image as a `data:` address; null when the host no longer has it, undefined until it has answered. */
function useStoredImage(path: string): string | null | undefined {
  const { host } = useWorkbench();
  const [address, setAddress] = useState<string | null>();
  useEffect(() => {
    let isWanted = true;
    const show = (dataUrl: string | null) => {
      if (isWanted) setAddress(dataUrl);
    };
    host.request("app/agent/attachment", { path }).then(
      ({ dataUrl }) => show(dataUrl),
      () => show(null),
    );
    return () => {
      isWanted = false;
    };
  }, [host, path]);
  return address;
}
