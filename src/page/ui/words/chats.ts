import { DEFAULT_CONVERSATION_TITLE } from "../../../shared/chat/chat.ts";
import { text } from "../text.ts";

/** The title of a conversation as a person reads it: one without a name is kept in the same words in every language. */
export const chatTitle = (title = DEFAULT_CONVERSATION_TITLE): string =>
  title === DEFAULT_CONVERSATION_TITLE ? text("Nova conversa", "New chat") : title;
