import { effect, type Signal, signal } from "@preact/signals";
import type { ChatEvent, ChatImageUpload, ChatMessage } from "../../../shared/chat/chat.ts";
import type { KeptDrafts } from "../kept/kept-drafts.ts";
import { NOTHING_WRITTEN } from "../writing/writing.ts";

/** A message as it is drawn: the text of an answer grows. */
export interface ChatEntry extends Omit<ChatMessage, "content"> {
  readonly text: Signal<string>;
}

/** One conversation for as long as the page lives, also before its first message. */
export interface Chat {
  /** How places call it, also before it has an id. */
  readonly key: string;
  /** Null until the host knows it. */
  readonly id: Signal<string | null>;
  readonly entries: Signal<readonly ChatEntry[]>;
  readonly history: Signal<"reading" | "read" | "unavailable">;
  /** "" for the usual one. */
  readonly model: Signal<string>;
  /** The answer that is coming, by its id. */
  readonly answering: Signal<string | null>;
  readonly problem: Signal<string | null>;
  /** What is being written. */
  readonly text: Signal<string>;
  readonly images: Signal<readonly ChatImageUpload[]>;
  /** The message to bring into sight; it is taken back once that has happened. */
  readonly target: Signal<string | null>;
}

export function newChat(id: string | null, drafts: KeptDrafts): Chat {
  const chat: Chat = {
    key: id ?? crypto.randomUUID(),
    id: signal(id),
    entries: signal([]),
    history: signal(id === null ? "read" : "reading"),
    model: signal(""),
    answering: signal(null),
    problem: signal(null),
    text: signal(drafts.draftOf(draftKey(id)).text),
    images: signal([]),
    target: signal(null),
  };
  effect(() => {
    drafts.keepDraft(draftKey(chat.id.value), { ...NOTHING_WRITTEN, text: chat.text.value });
  });
  return chat;
}

/** Beside those of sessions, which are named by their ids. */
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

/** Carries what the host tells of an answer into its conversation. */
export function applyChatEvent(chat: Chat, event: ChatEvent): void {
  switch (event.kind) {
    case "delta":
      grow(chat, event.messageId, event.delta);
      break;
    case "done":
      if (chat.answering.peek() === event.messageId) chat.answering.value = null;
      break;
    case "error":
      chat.problem.value = event.error;
      if (chat.answering.peek() === event.messageId) chat.answering.value = null;
  }
}

function grow(chat: Chat, id: string, delta: string): void {
  const known = chat.entries.peek().findLast((entry) => entry.id === id);
  if (known) known.text.value += delta;
  else if (chat.answering.peek() === id) {
    chat.entries.value = [...chat.entries.peek(), entryOf(newMessage("assistant", id, delta))];
  }
}
