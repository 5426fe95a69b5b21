import type { Readable } from "node:stream";
import { setTimeout as delay } from "node:timers/promises";
import { readEventLines } from "../../host/streams/server-events.ts";
import { asRecord, type JsonRecord, parseJson } from "../../shared/text/json-values.ts";

const DATA = "data:";
const MAX_UNFINISHED_CHARS = 65_536;
/**
 * After a small piece, reading waits this long and then takes several at once, since no one can read a hundred a
 * second.
 */
const READ_EVERY_MS = 10;
const SMALL_BYTES = 16_384;

/**
 * The records of a stream of server-sent events until its final one. Those that arrived together are given together.
 */
export async function* readRecords(body: Readable): AsyncGenerator<JsonRecord[]> {
  const events = new EventData();
  for await (const lines of readEventLines(calmly(body))) {
    const records = lines.map((line) => events.read(line)).filter((record) => record !== null);
    if (records.length > 0) yield records;
    if (events.isDone) return;
  }
}

async function* calmly(body: Readable): AsyncGenerator<Buffer> {
  for await (const piece of body) {
    yield piece;
    if (piece.length < SMALL_BYTES) await delay(READ_EVERY_MS);
  }
  // Some services don't end their last line.
  yield Buffer.from("\n");
}

class EventData {
  isDone = false;
  /** The beginning of an event that consists of several lines. */
  #unfinished = "";

  /** The record completed by this line, or null. */
  read(line: string): JsonRecord | null {
    if (this.isDone) return null;
    if (!line.startsWith(DATA)) {
      if (line.trim() === "") this.#unfinished = "";
      return null;
    }
    const payload = line.slice(DATA.length);
    const record = asRecord(parseJson(payload)) ?? this.#join(payload);
    if (record) this.#unfinished = "";
    else this.isDone = payload.trim() === "[DONE]";
    return record;
  }

  #join(payload: string): JsonRecord | null {
    const joined = this.#unfinished === "" ? payload : `${this.#unfinished}\n${payload}`;
    this.#unfinished = joined.length > MAX_UNFINISHED_CHARS ? "" : joined;
    return joined === payload ? null : asRecord(parseJson(this.#unfinished));
  }
}
