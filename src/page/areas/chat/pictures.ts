import { type ChatImageUpload, MAX_CHAT_IMAGE_BYTES, MAX_CHAT_IMAGES } from "../../../shared/chat/chat.ts";
import { isImageMime } from "../../../shared/prompts/media-types.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import type { Chat } from "../../store/chats/chat.ts";
import { readBase64 } from "../../store/conversation/attachments.ts";
import { texts } from "./texts.ts";

/** Adds pictures to the message that is being written; what can't go along is said. */
export async function attach(chat: Chat, files: readonly File[]): Promise<void> {
  chat.problem.value = null;
  try {
    const images = await Promise.all(files.map(readImage));
    const all = [...chat.images.peek(), ...images];
    chat.images.value = all.slice(0, MAX_CHAT_IMAGES);
    if (all.length > MAX_CHAT_IMAGES) chat.problem.value = texts.tooMany(MAX_CHAT_IMAGES);
  } catch (error) {
    chat.problem.value = errorMessage(error);
  }
}

async function readImage(file: File): Promise<ChatImageUpload> {
  const { type } = file;
  if (!isImageMime(type)) throw new Error(texts.notAPicture());
  if (file.size > MAX_CHAT_IMAGE_BYTES) throw new Error(texts.tooLarge());
  const picture = await createImageBitmap(file).catch(() => {
    throw new Error(texts.notAPicture());
  });
  const { width, height } = picture;
  picture.close();
  return { id: crypto.randomUUID(), mime: type, width, height, dataBase64: await readBase64(file) };
}
