import type { StoredImage } from "../prompts/stored-image.ts";
import type { Method, Nothing } from "../protocol/method.ts";
import type { SessionSearchResult } from "../sessions/session-search.ts";
import type { ChatConversation, ChatConversationMeta, ChatImageUpload, ChatMessage } from "./chat.ts";

interface ConversationPlace {
  /** The conversation's id. */
  id: string;
}
/** "" for the conversation's own model. */
interface ChosenModel {
  model: string;
}

/** The stored question, and the id of its coming answer. Empty when the question failed; an event then says why. */
export interface Asked {
  message: ChatMessage;
  answering: string;
}

/** What the page asks of chat. Answers themselves come as events. */
export interface ChatMethods {
  "app/chat/list": Method<undefined, { conversations: ChatConversationMeta[] }>;
  /** `answering` is the id of the message still being written: the last one, once it has any text. */
  "app/chat/load": Method<ConversationPlace, { conversation: ChatConversation | null; answering?: string }>;
  "app/chat/create": Method<undefined, { conversation: ChatConversation }>;
  "app/chat/delete": Method<ConversationPlace, Nothing>;
  "app/chat/rename": Method<ConversationPlace & { title: string }, Nothing>;
  "app/chat/send": Method<
    ConversationPlace & ChosenModel & { text: string; attachments: ChatImageUpload[] },
    Asked | Nothing
  >;
  "app/chat/edit": Method<
    /** `later`: the messages after it that the person sees, which are removed. */
    ConversationPlace & ChosenModel & { messageId: string; text: string; later: readonly string[] },
    Asked | Nothing
  >;
  "app/chat/stop": Method<ConversationPlace, Nothing>;
  "app/chat/retry": Method<ConversationPlace & ChosenModel, Pick<Asked, "answering"> | Nothing>;
  "app/chat/attachment": Method<ConversationPlace & { file: string }, StoredImage>;
  /** Stores images that aren't sent yet, and deletes others by their file names. */
  "app/chat/keep": Method<{ images: ChatImageUpload[]; forgotten: string[] }, Nothing>;
  "app/chat/search": Method<
    { query: string; limit?: number; deep?: boolean },
    { results: SessionSearchResult[] }
  >;
}
