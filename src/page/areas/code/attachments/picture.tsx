import { useEffect, useState } from "preact/hooks";
import type { AttachmentReference } from "../../../../shared/prompts/attachment-block.ts";
import { attachmentName } from "../../../store/attachments.ts";
import { useWorkbench } from "../../../store/workbench.ts";
import { useModal } from "../../../ui/dialog.tsx";
import { texts } from "./texts.ts";
import "./attachments.css";

/** The host names a stored file after what it holds, whatever the person called it. */
export const isImage = ({ path }: AttachmentReference) => /\.(?:png|jpg|webp|gif)$/.test(path);

/** An attached image at a height that its place gives; a click shows it as large as the window allows. */
export function Picture({ attachment }: { attachment: AttachmentReference }) {
  const address = useStoredImage(attachment.path);
  const [isLarge, setLarge] = useState(false);
  const { width, height } = attachment;
  const name = attachmentName(attachment);
  if (address === null) return <span class="picture gone">{texts.gone()}</span>;
  return (
    <>
      <button
        type="button"
        class="picture"
        data-stop
        tabIndex={-1}
        aria-label={texts.enlarge(name)}
        title={name}
        // Its place is there before the image is, so nothing moves when it comes.
        style={{ aspectRatio: width > 0 && height > 0 ? `${width} / ${height}` : "1" }}
        onClick={() => setLarge(true)}
      >
        {address && <img src={address} alt="" decoding="async" />}
      </button>
      {isLarge && address && (
        <LargePicture name={name} path={attachment.path} address={address} close={() => setLarge(false)} />
      )}
    </>
  );
}

/** The image's content as an address; null when the host has it no more, absent until it has answered. */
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

interface LargeProps {
  name: string;
  path: string;
  address: string;
  close: () => void;
}

function LargePicture({ name, path, address, close }: LargeProps) {
  const { host } = useWorkbench();
  const dialog = useModal({ closesBeside: true });
  const [outcome, setOutcome] = useState("");
  const copy = async () => {
    const dataBase64 = address.slice(address.indexOf(",") + 1);
    const { ok } = await host.request("app/image/copy", { dataBase64 }).catch(() => ({ ok: false }));
    setOutcome(ok ? texts.copied() : texts.notCopied());
  };
  return (
    <dialog ref={dialog} class="large-picture" aria-label={name} onClose={close}>
      <img src={address} alt={name} />
      <div class="actions">
        <span class="grow cut">{name}</span>
        <span role="status">{outcome}</span>
        <button type="button" class="button quiet" onClick={copy}>
          {texts.copyImage()}
        </button>
        {/* The host itself tells when that fails. */}
        <button
          type="button"
          class="button quiet"
          onClick={() => void host.request("app/image/save", { path })}
        >
          {texts.saveImage()}
        </button>
        <button type="button" class="button quiet" onClick={() => dialog.current?.close()}>
          {texts.close()}
        </button>
      </div>
    </dialog>
  );
}
