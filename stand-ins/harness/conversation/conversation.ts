import { randomUUID } from "node:crypto";
import { appendFileSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import {
  asArray,
  asNumber,
  asRecord,
  asString,
  type JsonRecord,
  str,
} from "../../../src/shared/text/json-values.ts";
import { type Message, type TextPart, textOf, type UserMessage } from "./records.ts";

/** One message with the id under which a branch can start from it. */
interface Entry {
  id: string;
  message: Message;
}

const MAX_PAGE_CHARACTERS = 4 * 1024 * 1024;

/** A conversation and its file. A message is on disk before anybody hears of it. */
export class Conversation {
  readonly id: string;
  readonly file: string;
  readonly entries: Entry[] = [];
  #cwd: string;
  #written = false;
  /** On a full disk only the beginning of the last line was written. */
  #isCut = false;
  /** The messages before `from` reach the model as `summary` only. */
  #compaction: { from: number; summary: string } | undefined;

  constructor(file: string, id: string, cwd: string) {
    this.file = file;
    this.id = id;
    this.#cwd = cwd;
  }

  static create(directory: string, cwd: string): Conversation {
    const id = randomUUID();
    return new Conversation(join(directory, `${id}.jsonl`), id, cwd);
  }

  /** Reads a stored conversation; later messages go on in the same file. */
  static open(file: string): Conversation {
    const text = readFileSync(file, "utf8");
    const records = text.split("\n").flatMap(readLine);
    const [header] = records;
    const id = asString(header?.id);
    if (header?.type !== "session" || !id) throw new Error(`${file} is no conversation`);
    const conversation = new Conversation(file, id, asString(header.cwd) ?? "");
    conversation.#written = true;
    for (const record of records) conversation.#take(record);
    // A line that a dying process left unfinished must not swallow the next one.
    if (!text.endsWith("\n")) appendFileSync(file, "\n");
    return conversation;
  }

  append(message: Message): Entry {
    const entry: Entry = { id: randomUUID(), message };
    this.#write({ type: "message", id: entry.id, timestamp: message.timestamp, message });
    this.entries.push(entry);
    return entry;
  }

  /** A new conversation that holds all that came before the user message `entryId`. */
  branch(directory: string, entryId: string): Conversation | undefined {
    const end = this.entries.findIndex(({ id, message }) => id === entryId && message.role === "user");
    if (end < 0) return undefined;
    const branch = Conversation.create(directory, this.#cwd);
    branch.#createFile();
    for (const { message } of this.entries.slice(0, end)) branch.append(message);
    if (this.#compaction && this.#compaction.from <= end) branch.#shorten(this.#compaction);
    return branch;
  }

  userMessages(): (Entry & { message: UserMessage })[] {
    return this.entries.filter((entry): entry is Entry & { message: UserMessage } => {
      return entry.message.role === "user";
    });
  }

  /** At most `limit` messages, oldest first; null when the cursor belongs to another history. */
  page(limit: number, cursor: string | undefined): { messages: Message[]; nextCursor?: string } | null {
    const [owner, position = "0"] = cursor?.split("#") ?? [this.id];
    const start = Number(position);
    if (owner !== this.id || !(start <= this.entries.length)) return null;
    const messages: Message[] = [];
    let size = 0;
    for (const { message } of this.entries.slice(start, start + limit)) {
      size += JSON.stringify(message).length;
      if (messages.length > 0 && size > MAX_PAGE_CHARACTERS) break;
      messages.push(message);
    }
    const next = start + messages.length;
    return next < this.entries.length ? { messages, nextCursor: `${this.id}#${next}` } : { messages };
  }

  /** What the model gets to read. */
  modelMessages(): Message[] {
    const messages = this.entries.map(({ message }) => message);
    if (!this.#compaction) return messages;
    const { from, summary } = this.#compaction;
    return [{ role: "user", content: summary, timestamp: 0 }, ...messages.slice(from)];
  }

  /** From now on the model reads `summary` in place of all that there is. */
  compact(summary: string): void {
    this.#shorten({ from: this.entries.length, summary });
  }

  #shorten(compaction: { from: number; summary: string }): void {
    this.#write({ type: "compaction", ...compaction });
    this.#compaction = compaction;
  }

  /** The tokens that the next request will take, as far as known. */
  contextTokens(): number {
    const from = this.#compaction?.from ?? 0;
    const last = this.entries.findLastIndex(
      ({ message }) => message.role === "assistant" && message.usage.input + message.usage.output > 0,
    );
    const message = this.entries[last]?.message;
    if (message?.role !== "assistant" || last < from) return estimate(this.modelMessages());
    const { input, output, cacheRead, cacheWrite } = message.usage;
    const since = this.entries.slice(last + 1).map((entry) => entry.message);
    return input + output + cacheRead + cacheWrite + estimate(since);
  }

  #take(record: JsonRecord): void {
    const message = record.type === "message" ? readMessage(asRecord(record.message)) : null;
    if (message) {
      this.entries.push({ id: asString(record.id) ?? randomUUID(), message });
    } else if (record.type === "compaction") {
      this.#compaction = { from: Number(record.from), summary: String(record.summary) };
    }
  }

  #write(record: JsonRecord): void {
    this.#createFile();
    const line = `${JSON.stringify(record)}\n`;
    try {
      appendFileSync(this.file, this.#isCut ? `\n${line}` : line);
      this.#isCut = false;
    } catch (error) {
      this.#isCut = true;
      throw error;
    }
  }

  #createFile(): void {
    if (this.#written) return;
    mkdirSync(join(this.file, ".."), { recursive: true });
    const header = { type: "session", id: this.id, cwd: this.#cwd, timestamp: Date.now() };
    try {
      writeFileSync(this.file, `${JSON.stringify(header)}\n`, { mode: 0o600, flag: "wx" });
    } catch (error) {
      // Half of it, on a full disk, would be no conversation.
      rmSync(this.file, { force: true });
      throw error;
    }
    this.#written = true;
  }
}

/** Some four characters make a token; a picture takes a thousand or two, however large its file. */
function estimate(messages: readonly Message[]): number {
  if (messages.length === 0) return 0;
  const text = JSON.stringify(messages, (key, value) => (key === "data" ? "x".repeat(6000) : value));
  return Math.ceil(text.length / 4);
}

/** The record of a line, or nothing for one that a dying process left unfinished. */
function readLine(line: string): JsonRecord[] {
  try {
    return [asRecord(JSON.parse(line)) ?? {}];
  } catch {
    return [];
  }
}

/** Reads what an earlier version of this program, or a test, wrote: a user's text may stand in parts. */
function readMessage(value: JsonRecord | null): Message | null {
  const parts = asArray(value?.content);
  if (value?.role === "user") {
    const content = parts ? textOf(parts as TextPart[]) : str(value.content);
    return { ...value, role: "user", content, timestamp: asNumber(value.timestamp) ?? 0 };
  }
  const whole =
    (value?.role === "assistant" && asRecord(value.usage)) ||
    (value?.role === "toolResult" && asString(value.toolCallId));
  return parts && whole ? (value as unknown as Message) : null;
}
