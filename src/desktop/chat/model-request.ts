/*
 * Prepares what a model receives: the instructions as one paragraph, and the messages with their
 * images as data URLs. The history is built from the newest message back, so that recent images
 * claim the limited room first, and is then put in order again.
 */
import type { HistoryMessage } from "../../host/models/dialects/dialect.ts";
import { brandCopy, productName } from "../../shared/brand/brand-record.ts";
import type { ChatConversation, ChatMessage } from "../../shared/chat/chat.ts";
import { getLanguage, t } from "../../shared/language/ui-language.ts";
import { imageDataUrl, loadImage } from "./chat-images.ts";

/**
 * One allowance for the whole history, counted before the images are encoded as data URLs.
 */
const MAX_IMAGE_BYTES = 20 * 1024 * 1024;

/** The model's instructions. */
export function systemPrompt(): string {
  const name = productName();
  return [
    brandCopy("assistantIdentity", getLanguage()) ??
      t(
        `Você é o ${name}, um assistente de inteligência artificial e agente de código.`,
        `You are ${name}, an AI assistant and coding agent.`,
      ),
    t(
      "Seja prestativo, direto e preciso. Use Markdown quando ajudar na leitura (listas, tabelas e blocos de código com a linguagem indicada).",
      "Be helpful, direct and precise. Use Markdown where it aids reading (lists, tables, and code blocks with the language marked).",
    ),
    t(
      "Responda sempre no mesmo idioma da mensagem do usuário.",
      "Always answer in the same language as the user's message.",
    ),
    t(
      "Se não souber algo, diga com clareza em vez de inventar.",
      "If you do not know something, say so plainly instead of inventing an answer.",
    ),
  ].join(" ");
}

/** The conversation for a model, with as many of its latest images as fit into a request. */
export function historyOf({ id, messages }: ChatConversation): HistoryMessage[] {
  let room = MAX_IMAGE_BYTES;
  const imagesOf = ({ attachments }: ChatMessage) =>
    attachments.flatMap(({ file, bytes }) => {
      // The recorded size spares loading an image that cannot fit. It may be 0 when the log lacks
      // it, so the loaded length is checked too.
      const image = bytes <= room ? loadImage(id, file) : undefined;
      const dataUrl = image && image.length <= room && imageDataUrl(image);
      if (!dataUrl) return [];
      // Only images that are sent use up room. With 15 MB taken, an 8 MB image is left out, but an
      // older one of 5 MB still fits.
      room -= image.length;
      return dataUrl;
    });

  const history: HistoryMessage[] = [];
  // Reverses a copy, so the conversation keeps its order.
  for (const message of [...messages].reverse()) {
    const { role, content } = message;
    if (role === "system") continue;
    const images = imagesOf(message);
    // A message that had only images, none of which could be sent, gets a note instead of going
    // out empty.
    const isEmptied = content === "" && images.length === 0 && message.attachments.length > 0;
    history.push({ role, content: isEmptied ? omittedImage() : content, images });
  }
  return history.reverse();
}

const omittedImage = () => t("[imagem omitida por limite de tamanho]", "[image omitted due to size limit]");
