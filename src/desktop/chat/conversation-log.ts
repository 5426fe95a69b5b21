import {
  type ChatConversation,
  type ChatImage,
  type ChatMessage,
  DEFAULT_CONVERSATION_TITLE,
} from "../../shared/chat/chat.ts";
import {
  asArray,
  asNumber,
  asRecord,
  asString,
  type JsonRecord,
  parseJson,
  str,
} from "../../shared/text/json-values.ts";

/** An event in a conversation. Lines in the log are never changed. */
export type LogLine =
  | { type: "created"; id: string; createdAt: number }
  | { type: "title"; title: string; at: number }
  | { type: "model"; model: string; at: number }
  /**
   * The next piece of an answer in progress. If the application ends before the answer does, only the pieces remain.
   */
  | { type: "piece"; messageId: string; text: string; at: number }
  | { type: "message"; message: Omit<ChatMessage, "attachments"> & { attachments?: ChatImage[] } }
  /** Removes this question and all after it, or this answer and what else answers the same question. */
  | { type: "truncate"; fromMessageId: string; at: number };

export function messageLine({ id, role, content, createdAt, attachments }: ChatMessage): LogLine {
  const message = { id, role, content, createdAt, ...(attachments.length > 0 && { attachments }) };
  return { type: "message", message };
}

export const encodeLines = (lines: readonly LogLine[]) =>
  lines.map((line) => `${JSON.stringify(line)}\n`).join("");

/** The conversation described by a log; undefined when there is none. Unreadable lines are skipped. */
export function foldLog(id: string, log: string): ChatConversation | undefined {
  const lines = log
    .split("\n")
    .map((line) => asRecord(parseJson(line)))
    .filter((line) => line !== null);
  if (lines.length === 0) return undefined;
  const messages = new MessageList();
  let title = DEFAULT_CONVERSATION_TITLE;
  let model = "";
  let createdAt = 0;
  let updatedAt = 0;
  for (const line of lines) {
    updatedAt = lineTime(line) || updatedAt;
    if (line.type === "created") createdAt = asNumber(line.createdAt) ?? createdAt;
    else if (line.type === "title") title = asString(line.title) ?? title;
    else if (line.type === "model") model = typeof line.model === "string" ? line.model.trim() : model;
    else if (line.type === "message") messages.add(readMessage(line.message));
    else if (line.type === "piece") messages.grow(str(line.messageId), str(line.text), lineTime(line));
    else if (line.type === "truncate") messages.cutFrom(str(line.fromMessageId));
  }
  createdAt ||= messages.list[0]?.createdAt || updatedAt || Date.now();
  return { id, title, createdAt, updatedAt: updatedAt || createdAt, messages: messages.list, model };
}

class MessageList {
  readonly list: ChatMessage[] = [];
  readonly #places = new Map<string, number>();
  /** The last message, as long as only pieces of it are known. */
  #growing: ChatMessage | undefined;

  add(message: ChatMessage | undefined): void {
    if (!message) return;
    this.#growing = undefined;
    // An answer of which only pieces were known. Another window may have added messages since.
    const place = this.#places.get(message.id) ?? this.list.length;
    this.#places.set(message.id, place);
    this.list[place] = message;
  }

  grow(id: string, text: string, createdAt: number): void {
    if (this.#growing?.id === id) this.#growing.content += text;
    else if (id !== "" && !this.#places.has(id)) {
      const message: ChatMessage = { id, role: "assistant", content: text, createdAt, attachments: [] };
      this.add(message);
      this.#growing = message;
    }
  }

  cutFrom(id: string): void {
    const place = this.#places.get(id);
    if (place === undefined) return;
    // While another answer was awaited, the person may have asked on in another window.
    const isAnswer = this.list[place]?.role !== "user";
    const next = isAnswer ? this.list.findIndex(({ role }, at) => at > place && role === "user") : -1;
    const later = next < 0 ? [] : this.list.slice(next);
    for (const message of this.list.splice(place)) this.#places.delete(message.id);
    this.#growing = undefined;
    for (const message of later) this.add(message);
  }
}

/** The time of the event; 0 when unknown. */
export const lineTime = (line: JsonRecord) =>
  asNumber(line.at) ?? asNumber(line.createdAt) ?? asNumber(asRecord(line.message)?.createdAt) ?? 0;

function readMessage(value: unknown): ChatMessage | undefined {
  const record = asRecord(value);
  const id = asString(record?.id);
  if (!record || !id || typeof record.content !== "string") return undefined;
  const role = record.role === "user" || record.role === "system" ? record.role : "assistant";
  return {
    id,
    role,
    content: record.content,
    createdAt: asNumber(record.createdAt) ?? 0,
    attachments: (asArray(record.attachments) ?? []).flatMap((image) => readImage(asRecord(image)) ?? []),
  };
}

function readImage(record: JsonRecord | null): ChatImage | undefined {
  const [id, file, mime] = [asString(record?.id), asString(record?.file), asString(record?.mime)];
  if (!id || !file || !mime) return undefined;
  const [width, height, bytes] = [record?.width, record?.height, record?.bytes].map(
    (value) => asNumber(value) ?? 0,
  );
  return { id, file, mime, width: width ?? 0, height: height ?? 0, bytes: bytes ?? 0 };
}
