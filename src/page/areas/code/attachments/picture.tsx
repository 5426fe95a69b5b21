import type { AttachmentReference } from "../../../../shared/prompts/attachment-block.ts";
import { useStoredImage } from "../../../pieces/stored-image.ts";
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
      address={useStoredImage(path, (from) => from.request("app/agent/attachment", { path }))}
      copy={async (dataBase64) => (await host.request("app/image/copy", { dataBase64 })).ok}
      // The host itself reports a failure.
      save={() => void host.request("app/image/save", { path, name: attachmentName(attachment) })}
    />
  );
}
