import { useState } from "preact/hooks";
import { text } from "../../language.ts";
import { useModal } from "../surfaces/dialog.tsx";
import "./picture.css";

interface PictureProps {
  name: string;
  width: number;
  height: number;
  /** The image's content: null when it no longer exists, undefined until it is loaded. */
  address: string | null | undefined;
  /** Copies it to the clipboard; answers whether that worked. */
  copy: (dataBase64: string) => Promise<boolean>;
  /** Asks where to save it; absent for an image that is not stored yet. */
  save?: () => void;
}

/** The window would stand still for a minute while it draws a larger one, though its file may be small. */
const MOST_PIXELS = 120_000_000;

/** An image with the height of its container; a click shows it as large as the window allows. */
export function Picture({ name, width, height, address, ...actions }: PictureProps) {
  const [isLarge, setLarge] = useState(false);
  if (address === null) return <span class="picture gone">{texts.gone()}</span>;
  if (width * height > MOST_PIXELS) {
    return (
      <span class="picture gone" title={texts.tooLarge()}>
        {texts.notShown()}
      </span>
    );
  }
  return (
    <>
      <button
        type="button"
        class="picture"
        data-stop
        tabIndex={-1}
        aria-label={texts.enlarge(name)}
        title={name}
        // Reserves the room before the image is loaded, so that nothing moves.
        style={{ aspectRatio: width > 0 && height > 0 ? `${width} / ${height}` : "1" }}
        onClick={() => setLarge(true)}
      >
        {address && <img src={address} alt="" decoding="async" />}
      </button>
      {isLarge && address && (
        <LargePicture name={name} address={address} {...actions} close={() => setLarge(false)} />
      )}
    </>
  );
}

interface LargeProps extends Pick<PictureProps, "name" | "copy" | "save"> {
  address: string;
  close: () => void;
}

function LargePicture({ name, address, copy, save, close }: LargeProps) {
  const dialog = useModal({ closesBeside: true });
  const [outcome, setOutcome] = useState("");
  const copyImage = async () => {
    const isCopied = await copy(address.slice(address.indexOf(",") + 1)).catch(() => false);
    setOutcome(isCopied ? texts.copied() : texts.notCopied());
  };
  return (
    <dialog ref={dialog} class="large-picture" aria-label={name} onClose={close}>
      <img src={address} alt={name} />
      <div class="actions">
        <span class="grow cut">{name}</span>
        <span role="status">{outcome}</span>
        <button type="button" class="button quiet" onClick={copyImage}>
          {texts.copyImage()}
        </button>
        {save && (
          <button type="button" class="button quiet" onClick={save}>
            {texts.saveImage()}
          </button>
        )}
        <button type="button" class="button quiet" onClick={() => dialog.current?.close()}>
          {texts.close()}
        </button>
      </div>
    </dialog>
  );
}

const texts = {
  enlarge: (name: string) => text(`Ampliar ${name}`, `Enlarge ${name}`),
  copyImage: () => text("Copiar imagem", "Copy image"),
  copied: () => text("Copiada", "Copied"),
  notCopied: () => text("Não foi possível copiar a imagem.", "The image could not be copied."),
  saveImage: () => text("Salvar…", "Save…"),
  close: () => text("Fechar", "Close"),
  gone: () => text("A imagem não está mais aqui.", "The image is no longer here."),
  notShown: () => text("Sem prévia", "No preview"),
  tooLarge: () => text("A imagem é grande demais para ser mostrada.", "The image is too large to be shown."),
};
