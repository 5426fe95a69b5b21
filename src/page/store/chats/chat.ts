import { effect, type Signal, signal } from "@preact/signals";
import type { ChatEvent, ChatImageUpload, ChatMessage } from "../../../shared/chat/chat.ts";
import { str } from "../../../shared/text/json-values.ts";
import type { Host } from "../../host/bridge.ts";
import type { KeptDrafts } from "../kept/kept-drafts.ts";
import { hasContent, NOTHING_WRITTEN } from "../writing/writing.ts";
import { keepImages } from "./kept-images.ts";

/** A message as it is shown; the text of an answer grows. */
export interface ChatEntry extends Omit<ChatMessage, "content"> {
  readonly text: Signal<string>;
}

/** A conversation in the page, which may not have any message yet. */
export interface Chat {
  /** Identifies the conversation in the page, also before it has an id. */
  readonly key: string;
  /** Null until the host has created the conversation. */
  readonly id: Signal<string | null>;
  readonly entries: Signal<readonly ChatEntry[]>;
  readonly history: Signal<"reading" | "read" | "unavailable">;
  /** "" for the default model. */
  readonly model: Signal<string>;
  /** The id of the answer being written. */
  readonly answering: Signal<string | null>;
  readonly problem: Signal<string | null>;
  /** The last answer ended with an error. */
  readonly hasFailed: Signal<boolean>;
  /** The unsent text. */
  readonly text: Signal<string>;
  readonly images: Signal<readonly ChatImageUpload[]>;
  /** The images of messages on their way, which stay stored until the host has the message. */
  readonly sentImages: Signal<readonly ChatImageUpload[]>;
  /** The message to scroll to; cleared once that has happened. */
  readonly target: Signal<string | null>;
}

export function newChat(id: string | null, host: Host, drafts: KeptDrafts): Chat {
  const { text, attachments, choices } = drafts.draftOf(draftKey(id));
  const chat: Chat = {
    key: id ?? crypto.randomUUID(),
    id: signal(id),
    entries: signal([]),
    history: signal(id === null ? "read" : "reading"),
    model: signal(str(choices?.model)),
    answering: signal(null),
    problem: signal(null),
    hasFailed: signal(false),
    text: signal(text),
    images: signal([]),
    sentImages: signal([]),
    target: signal(null),
  };
  const images = keepImages(host, chat, attachments);
  effect(() => {
    const written = { ...NOTHING_WRITTEN, text: chat.text.value, attachments: images.value };
    const model = chat.model.value;
    const isChosen = model !== "" && (hasContent(written) || chat.answering.value !== null);
    drafts.keepDraft(draftKey(chat.id.value), { ...written, ...(isChosen && { choices: { model } }) });
  });
  return chat;
}

/** A key for drafts that can't be a session's, since those are only ids. */
export const draftKey = (id: string | null) => `chat ${id ?? ""}`;

export const entryOf = ({ content, ...message }: ChatMessage): ChatEntry => ({
  ...message,
  text: signal(content),
});

export const newMessage = (role: ChatMessage["role"], id: string, content: string): ChatMessage => ({
  id,
  role,
  content,
  createdAt: Date.now(),
  attachments: [],
});

/** Applies an event of the host to its conversation. */
export function applyChatEvent(chat: Chat, event: ChatEvent): void {
  switch (event.kind) {
    case "delta":
      grow(chat, event.messageId, event.delta);
      break;
    case "done":
      chat.hasFailed.value = false;
      if (chat.answering.peek() === event.messageId) chat.answering.value = null;
      break;
    case "error":
      chat.problem.value = event.error;
      chat.hasFailed.value = true;
      if (chat.answering.peek() === event.messageId) chat.answering.value = null;
  }
}

function grow(chat: Chat, id: string, delta: string): void {
  const known = chat.entries.peek().findLast((entry) => entry.id === id);
  if (known) known.text.value += delta;
  else if (chat.answering.peek() === id) {
    const entries = chat.entries.peek();
    const asked = entries.findLastIndex(({ role }) => role === "user");
    // An earlier answer to the same question stays until this one begins.
    chat.entries.value = [...entries.slice(0, asked + 1), entryOf(newMessage("assistant", id, delta))];
  }
}
