import type { Method, Nothing } from "../protocol/method.ts";
import type { SessionSearchResult } from "../sessions/session-search.ts";
import type { ChatConversation, ChatConversationMeta, ChatImageUpload, ChatMessage } from "./chat.ts";

interface ConversationPlace {
  /** The conversation's. */
  id: string;
}
/** "" for the one that the conversation has. */
interface ChosenModel {
  model: string;
}

/** A question as it was kept, and the message that is to answer it. Nothing when an event says why not. */
export interface Asked {
  message: ChatMessage;
  answering: string;
}

/** What the page asks of chat. Answers themselves come as events. */
export interface ChatMethods {
  "app/chat/list": Method<undefined, { conversations: ChatConversationMeta[] }>;
  /** `answering` names the message that still grows: the last one, as soon as it has any text. */
  "app/chat/load": Method<ConversationPlace, { conversation: ChatConversation | null; answering?: string }>;
  "app/chat/create": Method<undefined, { conversation: ChatConversation }>;
  "app/chat/delete": Method<ConversationPlace, Nothing>;
  "app/chat/rename": Method<ConversationPlace & { title: string }, Nothing>;
  "app/chat/send": Method<
    ConversationPlace & ChosenModel & { text: string; attachments: ChatImageUpload[] },
    Asked | Nothing
  >;
  "app/chat/edit": Method<
    ConversationPlace & ChosenModel & { messageId: string; text: string },
    Asked | Nothing
  >;
  "app/chat/stop": Method<ConversationPlace, Nothing>;
  "app/chat/retry": Method<ConversationPlace & ChosenModel, Pick<Asked, "answering"> | Nothing>;
  "app/chat/attachment": Method<ConversationPlace & { file: string }, { dataUrl: string | null }>;
  "app/chat/search": Method<
    { query: string; limit?: number; deep?: boolean },
    { results: SessionSearchResult[] }
  >;
}
