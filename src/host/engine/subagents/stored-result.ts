import { createReadStream, statSync } from "node:fs";
import { asRecord } from "../../../shared/text/json-values.ts";
import { transcriptOf } from "../../sessions/transcripts/transcript-file.ts";
import { LineReader } from "../../streams/line-reader.ts";
import type { Engine } from "../state/engine.ts";

/** Only the end of the file is searched, where a recent result is. */
const MAX_BYTES = 134_217_728;
/** A longer line can't be a result; it holds a picture, for instance. */
const MAX_LINE = 2_097_152;

/** Looks for the results of subagents in the stored conversations of their parents. */
export class StoredResults {
  readonly #registry: Engine["registry"];
  /**
   * For each text, how far a file has been searched without finding it: while a result waits, it is looked for twice a
   * second, and a conversation may be long.
   */
  readonly #searched = new Map<string, { place: string; end: number }>();

  constructor({ registry }: Engine) {
    this.#registry = registry;
  }

  /** Whether the session's stored conversation has a user message with this text. */
  async has(sessionId: string, text: string): Promise<boolean> {
    const file = transcriptOf(this.#registry.getEntry(sessionId)?.raw);
    if (!file) throw new Error("The parent session has no durable transcript.");
    const { ino, size } = statSync(file);
    const place = `${ino} ${file}`;
    const known = this.#searched.get(text);
    const searched = known?.place === place && known.end <= size ? known.end : 0;
    let position = Math.max(searched, size - MAX_BYTES);
    let end = position;
    const lines = new LineReader(MAX_LINE, () => true);
    let found = false;
    const look = (line: string, next: number) => {
      found = isUserMessage(line, text);
      end = position + next;
      return !found;
    };
    for await (const chunk of createReadStream(file, { start: position })) {
      lines.read(chunk, look);
      if (found) break;
      position += chunk.length;
    }
    this.#searched.set(text, { place, end });
    // The last line may have no line feed.
    if (!found) lines.read(Buffer.from("\n"), look);
    if (found) this.#searched.delete(text);
    return found;
  }
}

function isUserMessage(line: string, text: string): boolean {
  if (!line.includes(text)) return false;
  try {
    const entry = asRecord(JSON.parse(line));
    const message = asRecord(entry?.message) ?? entry;
    return message?.role === "user" && JSON.stringify(message.content ?? null).includes(text);
  } catch {
    // An incomplete line: the host or the agent ended while writing it.
    return false;
  }
}
