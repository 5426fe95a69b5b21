import { type ChatImageUpload, MAX_CHAT_IMAGE_BYTES, MAX_CHAT_IMAGES } from "../../../shared/chat/chat.ts";
import { isImageMime } from "../../../shared/prompts/media-types.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import type { Asking } from "../../store/chats/asking.ts";
import type { Chat } from "../../store/chats/chat.ts";
import { readBase64 } from "../../store/conversation/attachments.ts";
import { texts } from "./texts.ts";

/** Pictures that are still being read for a message; false if one of them can't be added. */
const arriving = new WeakMap<Chat, readonly Promise<boolean>[]>();

/** Adds pictures to the message being written, and shows which can't be added. */
export async function attach(chat: Chat, files: readonly File[]): Promise<void> {
  const added = add(chat, files);
  arriving.set(chat, [...(arriving.get(chat) ?? []), added]);
  await added;
  arriving.set(
    chat,
    (arriving.get(chat) ?? []).filter((other) => other !== added),
  );
}

/** Sends the message once its pictures are read. It stays if one of them can't be added. */
export async function send(chats: Pick<Asking, "send">, chat: Chat): Promise<void> {
  const added = await Promise.all(arriving.get(chat) ?? []);
  if (!added.includes(false)) await chats.send(chat);
}

async function add(chat: Chat, files: readonly File[]): Promise<boolean> {
  chat.problem.value = null;
  const read = await Promise.allSettled(files.map(readImage));
  const images = read.flatMap((result) => (result.status === "fulfilled" ? result.value : []));
  const refused = read.find((result) => result.status === "rejected");
  try {
    const all = [...chat.images.peek(), ...images];
    const taken = all.slice(0, MAX_CHAT_IMAGES);
    // A question only reaches the model with pictures up to this size; the model would not know of the others.
    if (bytesOf(taken) > MAX_CHAT_IMAGE_BYTES) throw new Error(texts.tooLargeTogether());
    chat.images.value = taken;
    if (all.length > MAX_CHAT_IMAGES) chat.problem.value = texts.tooMany(MAX_CHAT_IMAGES);
    else if (refused) throw refused.reason;
    return all.length <= MAX_CHAT_IMAGES;
  } catch (error) {
    chat.problem.value = errorMessage(error);
    return false;
  }
}

/** Base64 writes three bytes as four letters, and "=" for those that are missing at the end. */
const bytesOf = (images: readonly ChatImageUpload[]) =>
  images.reduce((sum, { dataBase64 }) => {
    const missing = dataBase64.slice(-2).split("=").length - 1;
    return sum + dataBase64.length * 0.75 - missing;
  }, 0);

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
