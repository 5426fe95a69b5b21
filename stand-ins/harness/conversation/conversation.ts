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

/** A message with the id that a branch can start from. */
interface Entry {
  id: string;
  message: Message;
}

/**
 * The model reads `summary` instead of the messages before `from`. `at` is the number of messages at that time. What was
 * refused up to `spared` isn't part of the summary.
 */
interface Compaction {
  from: number;
  at: number;
  summary: string;
  spared: number;
}

/** A text may have this many times the estimated tokens, as code does. */
const MOST_TOKENS = 1.35;
const MAX_PAGE_CHARACTERS = 4 * 1024 * 1024;

/** A conversation and its file. Messages are written to disk before they are announced. */
export class Conversation {
  readonly id: string;
  readonly file: string;
  readonly entries: Entry[] = [];
  readonly callIds = new Set<string>();
  #cwd: string;
  #written = false;
  /** Whether the last line is incomplete because the disk was full. */
  #isCut = false;
  /** All of them, since the person may go back to a request before the last one. */
  #compactions: Compaction[] = [];

  constructor(file: string, id: string, cwd: string) {
    this.file = file;
    this.id = id;
    this.#cwd = cwd;
  }

  static create(directory: string, cwd: string): Conversation {
    const id = randomUUID();
    return new Conversation(join(directory, `${id}.jsonl`), id, cwd);
  }

  /** Reads a stored conversation; new messages are added to the same file. */
  static open(file: string): Conversation {
    const bytes = readFileSync(file);
    const records = [...linesOf(bytes)].flatMap(readLine);
    const [header] = records;
    const id = asString(header?.id);
    if (header?.type !== "session" || !id) throw new Error(`${file} is no conversation`);
    const conversation = new Conversation(file, id, asString(header.cwd) ?? "");
    conversation.#written = true;
    for (const record of records) conversation.#take(record);
    // If the process ended while writing a line, the next one must still begin on a new line.
    if (bytes.at(-1) !== LINE_FEED) appendFileSync(file, "\n");
    return conversation;
  }

  append(message: Message): Entry {
    const entry: Entry = { id: randomUUID(), message };
    this.#write({ type: "message", id: entry.id, timestamp: message.timestamp, message });
    this.#add(entry);
    return entry;
  }

  /** Creates a new conversation with everything before the user message `entryId`. */
  branch(directory: string, entryId: string): Conversation | undefined {
    const end = this.entries.findIndex(({ id, message }) => id === entryId && message.role === "user");
    if (end < 0) return undefined;
    const branch = Conversation.create(directory, this.#cwd);
    branch.#createFile();
    for (const { message } of this.entries.slice(0, end)) branch.append(message);
    for (const compaction of this.#compactions) {
      if (compaction.from <= end) branch.#shorten({ ...compaction, at: Math.min(compaction.at, end) });
    }
    return branch;
  }

  userMessages(): (Entry & { message: UserMessage })[] {
    return this.entries.filter((entry): entry is Entry & { message: UserMessage } => {
      return entry.message.role === "user";
    });
  }

  /**
   * At most `limit` messages, the oldest first, with their pictures as empty parts, since the host only shows texts; null
   * when the cursor belongs to another history.
   */
  page(limit: number, cursor: string | undefined): { messages: Message[]; nextCursor?: string } | null {
    const [owner, position = "0"] = cursor?.split("#") ?? [this.id];
    const start = Number(position);
    if (owner !== this.id || !(start <= this.entries.length)) return null;
    const messages: Message[] = [];
    let size = 0;
    for (const { message: whole } of this.entries.slice(start, start + limit)) {
      const message = withoutPictures(whole);
      size += JSON.stringify(message).length;
      if (messages.length > 0 && size > MAX_PAGE_CHARACTERS) break;
      messages.push(message);
    }
    const next = start + messages.length;
    return next < this.entries.length ? { messages, nextCursor: `${this.id}#${next}` } : { messages };
  }

  /**
   * Whether the model has read or written all lines of a file with this hash, at once or in parts, and has seen no other
   * version since: the person may have brought this one back. Of what came before a summary it no longer has the lines.
   */
  knows(file: string, digest: string): boolean {
    const seen = this.entries.slice(this.#compaction?.from).flatMap(({ message }) => {
      const details = message.role === "toolResult" ? message.details : undefined;
      return details?.resolvedPath === file && details.digest ? [details] : [];
    });
    const present = seen.slice(seen.findLastIndex((details) => details.digest !== digest) + 1);
    const parts = present.map(({ lines }) => (asArray(lines) ?? [1, 0, 0]).map(Number));
    parts.sort(([one = 0], [other = 0]) => one - other);
    let known = 0;
    for (const [first = 1, last = 0, all = 0] of parts) {
      if (first <= known + 1) known = Math.max(known, last);
      if (known >= all) return true;
    }
    return false;
  }

  /** The messages that the model reads, up to the one at `end`. */
  modelMessages(end = this.entries.length): Message[] {
    const { from, summary } = this.#compaction ?? { from: 0, summary: undefined };
    const messages = this.entries.slice(from, end).map(({ message }) => message);
    return summary === undefined ? messages : [{ role: "user", content: summary, timestamp: 0 }, ...messages];
  }

  /** Up to this time the summary leaves out what was refused; 0 without a summary. */
  get spared(): number {
    return this.#compaction?.spared ?? 0;
  }

  /** The place of the first message that the model hasn't read yet. Results begin with the answer that asked for them. */
  unread(): number {
    const last = this.entries.findLastIndex(
      ({ message }) =>
        message.role === "assistant" && message.stopReason !== "error" && message.stopReason !== "aborted",
    );
    const isAnswered = this.entries[last + 1]?.message.role !== "toolResult";
    return Math.max(isAnswered ? last + 1 : last, this.#compaction?.from ?? 0);
  }

  /** From now on the model reads `summary` instead of all messages before `from`. */
  compact(summary: string, from: number, spared: number): void {
    this.#shorten({ from, at: this.entries.length, summary, spared });
  }

  #shorten(compaction: Compaction): void {
    this.#write({ type: "compaction", ...compaction });
    this.#compactions.push(compaction);
  }

  get #compaction(): Compaction | undefined {
    return this.#compactions.at(-1);
  }

  /** The size of the next request in tokens, as far as the model's server has reported it. */
  toldTokens(): number | undefined {
    const at = this.#compaction?.at ?? 0;
    const last = this.entries.findLastIndex(({ message }) => {
      if (message.role !== "assistant") return false;
      // Some servers only report the size of the answer.
      const { input, cacheRead, cacheWrite } = message.usage;
      return input + cacheRead + cacheWrite > 0;
    });
    const message = this.entries[last]?.message;
    if (message?.role !== "assistant" || last < at) return undefined;
    const { input, output, cacheRead, cacheWrite } = message.usage;
    const since = this.entries.slice(last + 1).map((entry) => entry.message);
    return input + output + cacheRead + cacheWrite + Math.ceil(MOST_TOKENS * estimatedTokens(since));
  }

  #take(record: JsonRecord): void {
    const message = record.type === "message" ? readMessage(asRecord(record.message)) : null;
    if (message) {
      this.#add({ id: asString(record.id) ?? randomUUID(), message });
    } else if (record.type === "compaction") {
      const from = Number(record.from);
      const at = asNumber(record.at) ?? from;
      // Older summaries leave out everything that was refused.
      const spared = asNumber(record.spared) ?? this.entries[from - 1]?.message.timestamp ?? 0;
      this.#compactions.push({ from, at, summary: String(record.summary), spared });
    }
  }

  #add(entry: Entry): void {
    this.entries.push(entry);
    if (entry.message.role !== "assistant") return;
    for (const part of entry.message.content) if (part.type === "toolCall") this.callIds.add(part.id);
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
      // On a full disk only a part may have been written, which would not be a valid conversation.
      rmSync(this.file, { force: true });
      throw error;
    }
    this.#written = true;
  }
}

/**
 * Estimates four bytes for each token, and 1500 tokens for a picture of any size. The details of a result are only for
 * the host.
 */
export function estimatedTokens(sent: readonly unknown[]): number {
  if (sent.length === 0) return 0;
  const text = JSON.stringify(sent, function (this: JsonRecord, key, value) {
    if (key === "details" && this.role === "toolResult") return undefined;
    return key === "data" && this.type === "image" ? "x".repeat(6000) : value;
  });
  return Math.ceil(Buffer.byteLength(text) / 4);
}

const LINE_FEED = 0x0a;

/** Decodes each line by itself: with many pictures, a conversation is longer than a text can be. */
function* linesOf(bytes: Buffer): Generator<string> {
  for (let start = 0; start < bytes.length; ) {
    const end = bytes.indexOf(LINE_FEED, start);
    const next = end < 0 ? bytes.length : end;
    yield bytes.toString("utf8", start, next);
    start = next + 1;
  }
}

function withoutPictures(message: Message): Message {
  if (message.role !== "toolResult") return message;
  const content = message.content.map((part) => (part.type === "image" ? { ...part, data: "" } : part));
  return { ...message, content };
}

/** The record in a line; empty for a line that was not written completely. */
function readLine(line: string): JsonRecord[] {
  try {
    return [asRecord(JSON.parse(line)) ?? {}];
  } catch {
    return [];
  }
}

/** Checks a stored message. A user's text may also be stored as a list of parts. */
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
