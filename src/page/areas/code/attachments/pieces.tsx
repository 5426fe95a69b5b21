/*
 * Draws the files of an unsent request as a horizontal toolbar, with a picture or an icon, the
 * name and a remove button for stored files. Files still on their way follow as status texts
 * without a button. The component changes nothing itself: a click passes the attachment to the
 * caller's remove.
 */
import type { AttachmentReference } from "../../../../shared/prompts/attachment-block.ts";
import { attachmentName } from "../../../store/attachments.ts";
import { Icon } from "../../../ui/icons.tsx";
import { useRoving } from "../../../ui/roving.ts";
import { AttachedPicture, isImage } from "./picture.tsx";
import { texts } from "./texts.ts";

interface PiecesProps {
  attachments: readonly AttachmentReference[];
  /** Names of files that are still on their way. */
  coming?: readonly string[];
  remove: (attachment: AttachmentReference) => void;
}

/** The files of a request that is being written. */
export function Pieces({ attachments, coming = [], remove }: PiecesProps) {
  // The remove buttons have tabIndex -1 and so are outside the Tab order. The ref gives useRoving
  // the toolbar element that contains them.
  const pieces = useRoving<HTMLDivElement>();
  return (
    <div
      ref={pieces}
      class="pieces"
      role="toolbar"
      aria-orientation="horizontal"
      aria-label={texts.attachments()}
    >
      {attachments.map((attachment) => {
        // One name serves the visible text, its title and the button's label, so a screen reader
        // can tell the remove buttons apart.
        const name = attachmentName(attachment);
        return (
          <span class="piece" key={attachment.path}>
            {isImage(attachment) ? <AttachedPicture attachment={attachment} /> : <Icon name="file" />}
            <span class="cut" title={name}>
              {name}
            </span>
            <button
              type="button"
              class="button only-icon"
              data-stop
              tabIndex={-1}
              aria-label={texts.remove(name)}
              title={texts.remove(name)}
              onClick={() => remove(attachment)}
            >
              <Icon name="cross" />
            </button>
          </span>
        );
      })}
      {coming.map((name, index) => (
        <span class="piece coming" key={`${name} ${index}`} role="status">
          <span class="cut">{texts.attaching(name)}</span>
        </span>
      ))}
    </div>
  );
}
