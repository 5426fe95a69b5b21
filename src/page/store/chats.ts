import { batch, effect, type ReadonlySignal, type Signal, signal } from "@preact/signals";
import type {
  ChatConversationMeta,
  ChatEvent,
  ChatImageUpload,
  ChatMessage,
} from "../../shared/chat/chat.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import type { Host } from "../host/bridge.ts";
import { gather, nextFrame } from "../host/pushes.ts";
import type { KeptDrafts } from "./kept-drafts.ts";
import { NOTHING_WRITTEN } from "./session.ts";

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

export interface Chats {
  /** The latest first. */
  readonly list: ReadonlySignal<readonly ChatConversationMeta[]>;
  /** The one that does not exist yet. */
  readonly unsent: ReadonlySignal<Chat>;
  /** By its key or its id; without one, the conversation that was open last. */
  open(key?: string): Chat;
  isAnswering(id: string): boolean;
  readList(): Promise<void>;
  read(chat: Chat): Promise<void>;
  send(chat: Chat): Promise<void>;
  edit(chat: Chat, entry: ChatEntry, text: string): Promise<void>;
  retry(chat: Chat): Promise<void>;
  stop(chat: Chat): Promise<void>;
  rename(id: string, title: string): Promise<void>;
  remove(id: string): Promise<void>;
}

export function createChats(host: Host, drafts: KeptDrafts, afterFrame = nextFrame): Chats {
  const list = signal<readonly ChatConversationMeta[]>([]);
  const opened = new Map<string, Chat>();
  const unsent = signal(newChat(null, drafts));
  let last = unsent.peek();

  const events = gather<ChatEvent>((arrived) => {
    batch(() => {
      for (const event of arrived) apply(event, opened.get(event.conversationId));
    });
    if (opened.size > 0 && arrived.some(({ kind }) => kind !== "delta")) void readList();
  }, afterFrame);
  host.onShellEvent((event) => {
    if (event.kind === "chat") events.take(event.event);
    if (event.kind === "missed") {
      for (const chat of opened.values()) if (chat.answering.peek() !== null) void read(chat);
    }
  });
  /** What happened before the host answered comes before the answer, though it still waits for its frame. */
  const answered = async <T>(request: Promise<T>): Promise<T> => {
    const answer = await request;
    events.settle();
    return answer;
  };

  const readList = async () => {
    list.value = (await host.request("app/chat/list")).conversations;
  };

  const read = async (chat: Chat) => {
    const id = chat.id.peek();
    if (id === null) {
      chat.entries.value = [];
      chat.answering.value = null;
      return;
    }
    try {
      const { conversation, answering } = await answered(host.request("app/chat/load", { id }));
      batch(() => {
        chat.entries.value = conversation?.messages.map(entryOf) ?? [];
        // Later on the person may have chosen another one for the next question.
        if (chat.history.peek() !== "read") chat.model.value = conversation?.model ?? "";
        chat.answering.value = answering ?? null;
        chat.history.value = "read";
      });
      // It may have been found before the list was read.
      if (!list.peek().some((meta) => meta.id === id)) await readList();
    } catch (error) {
      chat.history.value = "unavailable";
      chat.problem.value = errorMessage(error);
    }
  };

  /** The host's id for the conversation, which it gets with its first message. */
  const idOf = async (chat: Chat): Promise<string> => {
    const known = chat.id.peek();
    if (known !== null) return known;
    const { id } = (await host.request("app/chat/create")).conversation;
    opened.set(id, chat);
    batch(() => {
      drafts.keepDraft(draftKey(null), NOTHING_WRITTEN);
      chat.id.value = id;
      unsent.value = newChat(null, drafts);
    });
    return id;
  };

  /**
   * Has a question asked, which stands behind `before` at once; without a text the last one there is asked again. False
   * when that came to nothing: then the conversation is as the host has it, which also says why.
   */
  const ask = async (
    chat: Chat,
    before: readonly ChatEntry[],
    text: string | undefined,
    request: (id: string) => Promise<{ message?: ChatMessage; answering?: string }>,
  ): Promise<boolean> => {
    // Until the host has named them, question and answer go by this name.
    const expected = crypto.randomUUID();
    const question = text === undefined ? [] : [entryOf(newMessage("user", expected, text))];
    batch(() => {
      chat.problem.value = null;
      chat.entries.value = [...before, ...question];
      chat.answering.value = expected;
    });
    try {
      const { message, answering } = await answered(request(await idOf(chat)));
      if (answering !== undefined) {
        batch(() => {
          const entries = chat.entries.peek();
          if (message)
            chat.entries.value = entries.map((one) => (one.id === expected ? entryOf(message) : one));
          if (chat.answering.peek() === expected) chat.answering.value = answering;
        });
        void readList();
        return true;
      }
    } catch (error) {
      chat.problem.value = errorMessage(error);
    }
    await read(chat);
    return false;
  };

  return {
    list,
    unsent,
    readList,
    read,
    isAnswering: (id) => typeof opened.get(id)?.answering.value === "string",
    open(key = last.key) {
      const known = [last, unsent.peek(), ...opened.values()].find(
        (chat) => chat.key === key || chat.id.peek() === key,
      );
      last = known ?? newChat(key, drafts);
      if (!known) {
        opened.set(key, last);
        void read(last);
      }
      return last;
    },
    async send(chat) {
      const [text, attachments] = [chat.text.peek(), [...chat.images.peek()]];
      if (text.trim() === "" && attachments.length === 0) return;
      batch(() => {
        chat.text.value = "";
        chat.images.value = [];
      });
      // Should the host end before it has the text, the next start gives it back.
      const place = draftKey(chat.id.peek());
      drafts.keepFollowUps(place, [{ ...NOTHING_WRITTEN, text }]);
      const isSent = await ask(chat, chat.entries.peek(), text.trim(), (id) =>
        host.request("app/chat/send", { id, text, model: chat.model.peek(), attachments }),
      );
      drafts.keepFollowUps(place, []);
      if (isSent) return;
      // Nothing of it is lost, nor of what was written meanwhile.
      batch(() => {
        chat.text.value = [text, chat.text.peek()].filter(Boolean).join("\n");
        chat.images.value = [...attachments, ...chat.images.peek()];
      });
    },
    async edit(chat, entry, text) {
      const entries = chat.entries.peek();
      await ask(chat, entries.slice(0, entries.indexOf(entry)), text, (id) =>
        host.request("app/chat/edit", { id, messageId: entry.id, text, model: chat.model.peek() }),
      );
    },
    async retry(chat) {
      const entries = chat.entries.peek();
      const asked = entries.findLastIndex(({ role }) => role === "user");
      await ask(chat, entries.slice(0, asked + 1), undefined, (id) =>
        host.request("app/chat/retry", { id, model: chat.model.peek() }),
      );
    },
    async stop(chat) {
      const id = chat.id.peek();
      if (id !== null) await host.request("app/chat/stop", { id });
    },
    async rename(id, title) {
      await host.request("app/chat/rename", { id, title });
      await readList();
    },
    async remove(id) {
      await host.request("app/chat/delete", { id });
      drafts.keepDraft(draftKey(id), NOTHING_WRITTEN);
      opened.delete(id);
      await readList();
    },
  };
}

function newChat(id: string | null, drafts: KeptDrafts): Chat {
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
const draftKey = (id: string | null) => `chat ${id ?? ""}`;

const entryOf = ({ content, ...message }: ChatMessage): ChatEntry => ({ ...message, text: signal(content) });

const newMessage = (role: ChatMessage["role"], id: string, content: string): ChatMessage => ({
  id,
  role,
  content,
  createdAt: Date.now(),
  attachments: [],
});

function apply(event: ChatEvent, chat: Chat | undefined): void {
  if (!chat) return;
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
