import { batch } from "@preact/signals";
import type { ChatMessage } from "../../../shared/chat/chat.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import type { Host } from "../../host/bridge.ts";
import type { KeptDrafts } from "../kept/kept-drafts.ts";
import { until } from "../until.ts";
import { NOTHING_WRITTEN, type Writing } from "../writing/writing.ts";
import { type Chat, type ChatEntry, draftKey, entryOf, newMessage } from "./chat.ts";
import { keptAs } from "./kept-images.ts";

/** Sends questions to the model. */
export interface Asking {
  send(chat: Chat): Promise<void>;
  /** False when the question could not be sent. */
  edit(chat: Chat, entry: ChatEntry, text: string): Promise<boolean>;
  retry(chat: Chat): Promise<void>;
  stop(chat: Chat): Promise<void>;
}

interface AskingOptions {
  host: Host;
  drafts: KeptDrafts;
  /** Waits for an answer, and first delivers the pushes that were sent before it. */
  answered<T>(request: Promise<T>): Promise<T>;
  /** The conversation's id; creates it if there is none yet. */
  idOf(chat: Chat): Promise<string>;
  read(chat: Chat): Promise<void>;
  readList(): Promise<void>;
}

export function createAsking(options: AskingOptions): Asking {
  const { drafts, host } = options;
  const sending = new Set<{ place: string; message: Writing }>();
  /** What the page before was sending when it was loaded anew. The host may not have it: the next start gives it back. */
  const left = new Map(drafts.followUps());
  /** If the host ends before it has the messages, the next start gives them back. */
  const keepSending = (place: string) => {
    const kept = [...sending].filter((one) => one.place === place).map(({ message }) => message);
    drafts.keepFollowUps(place, [...(left.get(place) ?? []), ...kept]);
  };
  return {
    async send(chat) {
      // The messages before it and the model come with the history.
      if (chat.history.peek() === "reading") await until(chat.history, (history) => history !== "reading");
      const [text, attachments] = [chat.text.peek(), [...chat.images.peek()]];
      if (text.trim() === "" && attachments.length === 0) return;
      batch(() => {
        chat.text.value = "";
        chat.images.value = [];
        chat.sentImages.value = [...chat.sentImages.peek(), ...attachments];
      });
      const place = draftKey(chat.id.peek());
      const sent = { place, message: { ...NOTHING_WRITTEN, text, attachments: attachments.map(keptAs) } };
      sending.add(sent);
      keepSending(place);
      const isSent = await ask(options, chat, chat.entries.peek(), text.trim(), (id) =>
        host.request("app/chat/send", { id, text, model: chat.model.peek(), attachments }),
      );
      sending.delete(sent);
      keepSending(place);
      batch(() => {
        chat.sentImages.value = chat.sentImages.peek().filter((image) => !attachments.includes(image));
        if (isSent) return;
        // Gives the message back, before anything written meanwhile.
        chat.text.value = [text, chat.text.peek()].filter(Boolean).join("\n");
        chat.images.value = [...attachments, ...chat.images.peek()];
      });
    },
    edit(chat, entry, text) {
      const entries = chat.entries.peek();
      const place = entries.indexOf(entry);
      const later = entries.slice(place + 1).map((other) => other.id);
      return ask(options, chat, entries.slice(0, place), text, (id) =>
        host.request("app/chat/edit", { id, messageId: entry.id, text, model: chat.model.peek(), later }),
      );
    },
    async retry(chat) {
      await ask(options, chat, chat.entries.peek(), undefined, (id) =>
        host.request("app/chat/retry", { id, model: chat.model.peek() }),
      );
    },
    async stop(chat) {
      const id = chat.id.peek();
      if (id !== null) await host.request("app/chat/stop", { id });
    },
  };
}

/**
 * Asks a question, which is shown at once after `before`; without a text, the last question is asked again. False
 * when that failed: then the conversation is read again, and the host's message is shown.
 */
async function ask(
  { answered, idOf, read, readList }: AskingOptions,
  chat: Chat,
  before: readonly ChatEntry[],
  text: string | undefined,
  request: (id: string) => Promise<{ message?: ChatMessage; answering?: string }>,
): Promise<boolean> {
  // Used as id for question and answer until the host has given them ids.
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
}
