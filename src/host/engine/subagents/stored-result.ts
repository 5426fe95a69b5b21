import { createReadStream } from "node:fs";
import { asRecord } from "../../../shared/text/json-values.ts";
import { transcriptOf } from "../../sessions/transcripts/transcript-file.ts";
import type { Engine } from "../state/engine.ts";

const CHUNK_BYTES = 65_536;
const MAX_BYTES = 134_217_728;
const MAX_LINE = 2_097_152;

/** Whether the session's stored conversation holds a message of the user with this text. */
export async function isStored({ registry }: Engine, sessionId: string, text: string): Promise<boolean> {
  const file = transcriptOf(registry.getEntry(sessionId)?.raw);
  if (!file) throw new Error("The parent session has no durable transcript.");
  let line = "";
  let size = 0;
  for await (const chunk of createReadStream(file, { encoding: "utf8", highWaterMark: CHUNK_BYTES })) {
    size += Buffer.byteLength(chunk);
    if (size > MAX_BYTES) throw new Error("The parent transcript exceeds the delivery scan limit.");
    const lines = `${line}${chunk}`.split("\n");
    line = lines.pop() ?? "";
    if (lines.some((whole) => isUserMessage(whole, text))) return true;
    if (line.length > MAX_LINE) {
      throw new Error("A parent transcript entry exceeds the delivery scan limit.");
    }
  }
  return isUserMessage(line, text);
}

function isUserMessage(line: string, text: string): boolean {
  if (!line.includes(text)) return false;
  try {
    const entry = asRecord(JSON.parse(line));
    const message = asRecord(entry?.message) ?? entry;
    return message?.role === "user" && JSON.stringify(message.content ?? null).includes(text);
  } catch {
    // Half a line: the host or the agent ended while it was written.
    return false;
  }
}
