import type { Readable } from "node:stream";
import { asRecord, type JsonRecord, parseJson } from "../../shared/text/json-values.ts";

const DATA = "data:";
const MAX_UNFINISHED_CHARS = 65_536;

/**
 * Hands the records of a stream of server-sent events to `onEvent`, each as soon as its line is there, until it
 * answers false, the stream says that it is done, or the body ends.
 */
export async function readEvents(body: Readable, onEvent: (event: JsonRecord) => boolean): Promise<void> {
  const data = new EventData(onEvent);
  let rest = "";
  for await (const chunk of body.setEncoding("utf8")) {
    const lines = (rest + chunk).split("\n");
    rest = lines.pop() ?? "";
    for (const line of lines) if (!data.read(line)) return;
  }
  data.read(rest);
}

class EventData {
  readonly #onEvent: (event: JsonRecord) => boolean;
  /** Of an event that is spread over several lines. */
  #unfinished = "";

  constructor(onEvent: (event: JsonRecord) => boolean) {
    this.#onEvent = onEvent;
  }

  /** Whether to go on. */
  read(line: string): boolean {
    if (!line.startsWith(DATA)) {
      if (line.trim() === "") this.#unfinished = "";
      return true;
    }
    const payload = line.slice(DATA.length);
    const event = asRecord(parseJson(payload)) ?? this.#join(payload);
    if (!event) return payload.trim() !== "[DONE]";
    this.#unfinished = "";
    return this.#onEvent(event);
  }

  #join(payload: string): JsonRecord | null {
    const joined = this.#unfinished === "" ? payload : `${this.#unfinished}\n${payload}`;
    this.#unfinished = joined.length > MAX_UNFINISHED_CHARS ? "" : joined;
    return joined === payload ? null : asRecord(parseJson(this.#unfinished));
  }
}
