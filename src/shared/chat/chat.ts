import type { ImageMime } from "../prompts/media-types.ts";

/** The title of an untitled conversation, stored in the same words in every language. */
export const DEFAULT_CONVERSATION_TITLE = "Nova conversa";
export const MAX_CHAT_IMAGES = 4;
export const MAX_CHAT_IMAGE_BYTES = 20 * 1024 * 1024;
/** Used instead of a conversation's id for the images of unsent messages. */
export const UNSENT_IMAGES = "unsent";

/** An image of a message, as it is stored. */
export interface ChatImage {
  id: string;
  /** Its name among the conversation's images. */
  file: string;
  mime: string;
  width: number;
  height: number;
  bytes: number;
}

export interface ChatMessage {
  id: string;
  role: "user" | "assistant" | "system";
  content: string;
  createdAt: number;
  attachments: ChatImage[];
}

export interface ChatConversationMeta {
  id: string;
  title: string;
  createdAt: number;
  updatedAt: number;
}

export interface ChatConversation extends ChatConversationMeta {
  messages: ChatMessage[];
  /** "" when none was chosen for it. */
  model: string;
}

/** An image as the page sends it along with a message. */
export interface ChatImageUpload {
  /** Lower-case letters, digits and hyphens, 4 to 64 of them. */
  id: string;
  mime: ImageMime;
  width: number;
  height: number;
  dataBase64: string;
}

/** Events of a conversation. */
export type ChatEvent =
  /** The next piece of an answer, which is stored under `messageId` when it ends. */
  | { kind: "delta"; conversationId: string; messageId: string; delta: string }
  /** The answer is complete, or was stopped. */
  | { kind: "done"; conversationId: string; messageId: string }
  /** `messageId` is the failed answer, if it had begun. */
  | { kind: "error"; conversationId: string; messageId?: string; error: string }
  | { kind: "title"; conversationId: string; title: string };
