import { createReadStream, statSync } from "node:fs";
import { asRecord } from "../../../shared/text/json-values.ts";
import { transcriptOf } from "../../sessions/transcripts/transcript-file.ts";
import { LineReader } from "../../streams/line-reader.ts";
import type { Engine } from "../state/engine.ts";

/** Only the end of the file is searched, where a recent result is. */
const MAX_BYTES = 134_217_728;
/** A longer line can't be a result; it holds a picture, for instance. */
const MAX_LINE = 2_097_152;

/** Whether the session's stored conversation has a user message with this text. */
export async function isStored({ registry }: Engine, sessionId: string, text: string): Promise<boolean> {
  const file = transcriptOf(registry.getEntry(sessionId)?.raw);
  if (!file) throw new Error("The parent session has no durable transcript.");
  const lines = new LineReader(MAX_LINE, () => true);
  let found = false;
  const look = (line: string) => {
    found = isUserMessage(line, text);
    return !found;
  };
  const start = Math.max(0, statSync(file).size - MAX_BYTES);
  for await (const chunk of createReadStream(file, { start })) {
    lines.read(chunk, look);
    if (found) return true;
  }
  // The last line may have no line feed.
  lines.read(Buffer.from("\n"), look);
  return found;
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
