/*
 * Keeps the page's chat conversations in step with the host. Pushed events are gathered, handed
 * over together and applied to the chats in `opened`, while a read replaces what a chat shows with
 * the host's answer. A new conversation waits in `unsent` until the host gives it an id; then the
 * same `Chat` object goes into `opened` and a fresh one takes its place.
 */
import { batch, type ReadonlySignal, signal } from "@preact/signals";
import type { ChatConversationMeta, ChatEvent } from "../../../shared/chat/chat.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import type { Host } from "../../host/bridge.ts";
import { gather, nextFrame } from "../../host/pushes.ts";
import type { KeptDrafts } from "../kept/kept-drafts.ts";
import { NOTHING_WRITTEN } from "../writing/writing.ts";
import { type Asking, createAsking } from "./asking.ts";
import { applyChatEvent, type Chat, draftKey, entryOf, newChat } from "./chat.ts";

export interface Chats extends Asking {
  /** The latest first. */
  readonly list: ReadonlySignal<readonly ChatConversationMeta[]>;
  /** The new conversation, which does not exist at the host yet. */
  readonly unsent: ReadonlySignal<Chat>;
  /** Finds a conversation by key or id; without one, the last open conversation. */
  open(key?: string): Chat;
  isAnswering(id: string): boolean;
  readList(): Promise<void>;
  read(chat: Chat): Promise<void>;
  rename(id: string, title: string): Promise<void>;
  remove(id: string): Promise<void>;
}

export function createChats(host: Host, drafts: KeptDrafts, afterFrame = nextFrame): Chats {
  const list = signal<readonly ChatConversationMeta[]>([]);
  const opened = new Map<string, Chat>();
  const unsent = signal(newChat(null, host, drafts));
  let last = unsent.peek();

  const events = gather<ChatEvent>((arrived) => {
    batch(() => {
      for (const event of arrived) {
        const chat = opened.get(event.conversationId);
        // Events of a conversation that is not opened here are dropped, since `open` reads it
        // whole later.
        if (chat) applyChatEvent(chat, event);
      }
    });
    // An answer's many deltas do not reload the list; one event of another kind among those
    // gathered is enough for one reload.
    if (opened.size > 0 && arrived.some(({ kind }) => kind !== "delta")) void readList();
  }, afterFrame);
  host.onShellEvent((event) => {
    if (event.kind === "chat") events.take(event.event);
    if (event.kind === "missed") {
      // Only chats with an answer under way are read again; the others keep what they show.
      for (const chat of opened.values()) if (chat.answering.peek() !== null) void read(chat);
    }
  });
  /** Pushes that were sent before an answer may still wait for their frame: deliver them first. */
  const answered = async <T>(request: Promise<T>): Promise<T> => {
    const answer = await request;
    // Without this, a delta sent before the answer would be applied after it, to entries that may
    // already contain its text.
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
        // The person may have chosen another model for the next question.
        if (chat.history.peek() !== "read") chat.model.value ||= conversation?.model ?? "";
        chat.answering.value = answering ?? null;
        chat.history.value = "read";
      });
      // The conversation may be newer than the list.
      if (!list.peek().some((meta) => meta.id === id)) await readList();
    } catch (error) {
      chat.history.value = "unavailable";
      chat.problem.value = errorMessage(error);
    }
  };

  /** Set while the host creates the new conversation: a second message belongs to the same one. */
  let creating: Promise<string> | undefined;
  /** The conversation's id from the host, which creates it with the first message. */
  const idOf = async (chat: Chat): Promise<string> => {
    const known = chat.id.peek();
    if (known !== null) return known;
    // Cleared after a failure too, so the next message asks the host again. After a success the id
    // is found in `chat.id` above.
    creating ??= create(chat).finally(() => {
      creating = undefined;
    });
    return creating;
  };
  const create = async (chat: Chat): Promise<string> => {
    const { id } = (await host.request("app/chat/create")).conversation;
    opened.set(id, chat);
    batch(() => {
      // The draft without an id is emptied before `newChat` gets the same drafts, or the sent text
      // could turn up again in the next new conversation.
      drafts.keepDraft(draftKey(null), NOTHING_WRITTEN);
      chat.id.value = id;
      unsent.value = newChat(null, host, drafts);
    });
    return id;
  };

  return {
    ...createAsking({ host, drafts, answered, idOf, read, readList }),
    list,
    unsent,
    readList,
    read,
    isAnswering: (id) => typeof opened.get(id)?.answering.value === "string",
    // Both key and id are compared, since a conversation that began without an id may be asked for
    // by either.
    open(key = last.key) {
      const known = [last, unsent.peek(), ...opened.values()].find(
        (chat) => chat.key === key || chat.id.peek() === key,
      );
      last = known ?? newChat(key, host, drafts);
      if (!known) {
        opened.set(key, last);
        // Not awaited: the caller gets the chat at once, and its entries follow through the
        // signals.
        void read(last);
      }
      return last;
    },
    async rename(id, title) {
      await host.request("app/chat/rename", { id, title });
      await readList();
    },
    async remove(id) {
      await host.request("app/chat/delete", { id });
      // Has to be read before the draft is emptied below, as the draft names the files to forget.
      // If a request fails, the steps after it do not run and the draft stays.
      const forgotten = drafts.draftOf(draftKey(id)).attachments.map(({ path }) => path);
      if (forgotten.length > 0) await host.request("app/chat/keep", { images: [], forgotten });
      drafts.keepDraft(draftKey(id), NOTHING_WRITTEN);
      opened.delete(id);
      await readList();
    },
  };
}
