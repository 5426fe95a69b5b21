/*
 * Draws the files of an unsent request as removable pieces, followed by a status line for those
 * still being stored. It holds no state: both lists come from the caller, which gets the
 * attachment back through remove and has to pass a shorter list.
 */
import type { AttachmentReference } from "../../../../shared/prompts/attachment-block.ts";
import { attachmentName } from "../../../store/conversation/attachments.ts";
import { Icon } from "../../../ui/icons.tsx";
import { Piece, Pieces } from "../../../ui/writing/pieces.tsx";
import { AttachedPicture, isImage } from "./picture.tsx";
import { texts } from "./texts.ts";

interface AttachedProps {
  attachments: readonly AttachmentReference[];
  /** Names of files that are still being stored. */
  coming?: readonly string[];
  remove: (attachment: AttachmentReference) => void;
}

/** The files of a request that is being written. */
export function AttachedFiles({ attachments, coming = [], remove }: AttachedProps) {
  // Stored files are keyed by path, so two with the same name stay apart. A coming file has only
  // its name, so its index is added to the key.
  return (
    <Pieces name={texts.attachments()}>
      {attachments.map((attachment) => (
        <Piece key={attachment.path} name={attachmentName(attachment)} remove={() => remove(attachment)}>
          {isImage(attachment) ? <AttachedPicture attachment={attachment} /> : <Icon name="file" />}
        </Piece>
      ))}
      {coming.map((name, index) => (
        <span class="piece coming" key={`${name} ${index}`} role="status">
          <span class="cut">{texts.attaching(name)}</span>
        </span>
      ))}
    </Pieces>
  );
}
