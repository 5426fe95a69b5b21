import { DEFAULT_CONVERSATION_TITLE } from "../../shared/chat/chat.ts";
import { text } from "../language.ts";

/** A conversation's title for the person. Untitled ones are stored with the same words in every language. */
export const chatTitle = (title = DEFAULT_CONVERSATION_TITLE): string =>
  title === DEFAULT_CONVERSATION_TITLE ? text("Nova conversa", "New chat") : title;
