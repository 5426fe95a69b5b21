/*
 * Recognises by its wording that a request failed over images, and supplies the message that says
 * so.
 */
import { GatewayError } from "../../host/gateway/gateway-error.ts";
import { t } from "../../shared/language/ui-language.ts";

const IMAGE_WORDS = /image|imagem|imagens|multimodal|vision/i;

export const namesImageInput = (text: string) => IMAGE_WORDS.test(text);

/** Whether a request failed because the model takes no images. */
export function refusesImageInput(error: unknown): boolean {
  if (!(error instanceof GatewayError)) return false;
  const { detail } = error;
  // A 500 that mentions an image doesn't count: it tells of a fault in the server, not of a
  // refusal.
  const isRefusal = detail.kind === "http" && detail.status >= 400 && detail.status <= 499;
  return (isRefusal || detail.kind === "model-failure") && namesImageInput(detail.message);
}

/**
 * Each text must keep a word that IMAGE_WORDS matches, such as “imagens” or “images”:
 * refusesImageInput recognises a model-failure by this message.
 */
export const imagesUnsupported = () =>
  t(
    "A mensagem com imagens não foi aceita. O modelo escolhido pode não trabalhar com imagens. Selecione outro modelo no topo da conversa ou envie a mensagem apenas com texto.",
    "The message with images wasn't accepted. The selected model may not support images. Select another model at the top of the chat or send a text-only message.",
  );
