import type { Stats } from "node:fs";
import { join } from "node:path";
import { readJson, writeJson } from "../../host/state/json-file.ts";
import type { ChatConversation, ChatConversationMeta } from "../../shared/chat/chat.ts";
import { asNumber, asRecord } from "../../shared/text/json-values.ts";
import { type LogLine, lineTime } from "./conversation-log.ts";
import { conversationsFolder } from "./conversations-folder.ts";

/** The summary of a log, valid for this size and time of change. */
interface IndexEntry {
  title: string;
  createdAt: number;
  updatedAt: number;
  size: number;
  mtime: number;
}

/**
 * Caches the summaries of conversations, so that listing them need not read the logs. An entry is only valid while
 * its log is unchanged, so the file may be lost or written by another process.
 */
export class ConversationIndex {
  /** Undefined until the first list. */
  #entries: Map<string, IndexEntry> | undefined;
  #isWritten = true;

  /** Lists the conversations of these logs; only changed ones are read. */
  list(
    logs: ReadonlyMap<string, Stats>,
    read: (id: string) => ChatConversation | undefined,
  ): ChatConversationMeta[] {
    this.#entries ??= readEntries();
    for (const id of this.#entries.keys()) if (!logs.has(id)) this.#change(id, undefined);
    for (const [id, stats] of logs) {
      if (!describes(this.#entries.get(id), stats)) this.#change(id, entryOf(read(id), stats));
    }
    if (!this.#isWritten) this.#isWritten = writeJson(indexFile(), Object.fromEntries(this.#entries));
    return [...this.#entries].map(([id, { title, createdAt, updatedAt }]) => ({
      id,
      title,
      createdAt,
      updatedAt,
    }));
  }

  /** Applies lines that were added to a log, so that it need not be read again. */
  note(id: string, lines: readonly LogLine[], before: Stats, after: Stats): void {
    const entry = this.#entries?.get(id);
    if (!entry || !describes(entry, before)) return;
    let { title, updatedAt } = entry;
    for (const line of lines) {
      updatedAt = lineTime(line) || updatedAt;
      if (line.type === "title") title = line.title || title;
    }
    this.#change(id, { ...entry, title, updatedAt, ...stateOf(after) });
  }

  #change(id: string, entry: IndexEntry | undefined): void {
    if (entry) this.#entries?.set(id, entry);
    else if (!this.#entries?.delete(id)) return;
    this.#isWritten = false;
  }
}

const indexFile = () => join(conversationsFolder(), "index.json");

const stateOf = ({ size, mtimeMs }: Stats) => ({ size, mtime: Math.trunc(mtimeMs) });

function describes(entry: IndexEntry | undefined, stats: Stats): boolean {
  const { size, mtime } = stateOf(stats);
  return entry?.size === size && entry.mtime === mtime;
}

function entryOf(conversation: ChatConversation | undefined, stats: Stats): IndexEntry | undefined {
  if (!conversation) return undefined;
  const { title, createdAt, updatedAt } = conversation;
  return { title, createdAt, updatedAt, ...stateOf(stats) };
}

function readEntries(): Map<string, IndexEntry> {
  const entries = new Map<string, IndexEntry>();
  for (const [id, value] of Object.entries(asRecord(readJson(indexFile())) ?? {})) {
    const record = asRecord(value);
    const [createdAt, updatedAt, size, mtime] = [
      asNumber(record?.createdAt),
      asNumber(record?.updatedAt),
      asNumber(record?.size),
      asNumber(record?.mtime),
    ];
    const title = record?.title;
    if (typeof title !== "string" || createdAt === null || updatedAt === null) continue;
    if (size !== null && mtime !== null) entries.set(id, { title, createdAt, updatedAt, size, mtime });
  }
  return entries;
}
