import { isReadableStream } from "./files.ts";
import { type Conversion, INBOUND, type InputOf, refuse, Schema, type ValueOf } from "./schema.ts";

/** The fields of one server-sent event; each is absent when the event has none. */
export interface RawEvent {
  event?: string;
  data?: string;
  id?: string;
  retry?: number;
}

type Reader = ReadableStreamDefaultReader<Uint8Array>;

/** The events of an answer as they arrive, for `for await`. Leaving the loop early ends the exchange. */
export class EventStream<T> implements AsyncIterable<T> {
  readonly #reader: Reader;
  readonly #decode: (event: RawEvent) => T;

  constructor(body: ReadableStream<Uint8Array>, decode: (event: RawEvent) => T) {
    this.#reader = body.getReader();
    this.#decode = decode;
  }

  async *[Symbol.asyncIterator](): AsyncGenerator<T, void, undefined> {
    try {
      for await (const event of readEvents(this.#reader)) yield this.#decode(event);
    } finally {
      await this.cancel();
    }
  }

  /** Ends the exchange when the events are not wanted any more; a loop that waits for the next one ends with it. */
  cancel(): Promise<void> {
    return this.#reader.cancel();
  }
}

async function* readEvents(reader: Reader): AsyncGenerator<RawEvent, void, undefined> {
  let event: RawEvent = {};
  for await (const line of readLines(reader)) {
    if (line) addField(event, line);
    else if (Object.keys(event).length > 0) {
      yield event;
      event = {};
    }
  }
}

function addField(event: RawEvent, line: string): void {
  const colon = line.indexOf(":");
  const name = colon < 0 ? line : line.slice(0, colon);
  const value = colon < 0 ? "" : line.slice(line[colon + 1] === " " ? colon + 2 : colon + 1);
  if (name === "data") event.data = event.data === undefined ? value : `${event.data}\n${value}`;
  else if (name === "event" || name === "id") event[name] = value;
  else if (name === "retry" && /^\d+$/.test(value)) event.retry = Number(value);
}

/** Lines end with CR, LF or both. Only what is new is searched, so one long line costs no more than many short ones. */
async function* readLines(reader: Reader): AsyncGenerator<string, void, undefined> {
  const decoder = new TextDecoder();
  let started = "";
  let afterReturn = false;
  for (let chunk = await reader.read(); !chunk.done; chunk = await reader.read()) {
    let text = decoder.decode(chunk.value, { stream: true });
    if (!text) continue;
    if (afterReturn && text.startsWith("\n")) text = text.slice(1);
    afterReturn = text.endsWith("\r");
    const lines = text.split(/\r\n|\r|\n/);
    const last = lines.pop() ?? "";
    for (const line of lines) {
      yield started + line;
      started = "";
    }
    started += last;
  }
}

class Events extends Schema {
  private readonly item: Schema;
  private readonly unnamed: string | undefined;

  constructor(item: Schema, unnamed: string | undefined) {
    super();
    this.item = item;
    this.unnamed = unnamed;
  }

  convert(input: unknown, run: Conversion): unknown {
    if (run.direction !== INBOUND || !isReadableStream(input)) return refuse(run, "expected a byte stream");
    return new EventStream(input, (event) => {
      const item = this.item.read(event.event || !this.unnamed ? event : { ...event, event: this.unnamed });
      if (item.ok) return item.value;
      throw item.error;
    });
  }
}

/** A body of server-sent events, each of them one item. */
export function events<S extends Schema>(item: S, unnamed?: string): Schema<EventStream<ValueOf<S>>, never> {
  return new Events(item, unnamed) as Schema as Schema<EventStream<ValueOf<S>>, never>;
}

class Payload extends Schema {
  private readonly content: Schema;

  constructor(content: Schema) {
    super();
    this.content = content;
  }

  convert(input: unknown, run: Conversion): unknown {
    if (run.direction !== INBOUND || typeof input !== "string") return this.content.convert(input, run);
    try {
      return this.content.convert(JSON.parse(input), run);
    } catch (error) {
      return refuse(run, `malformed json: ${error}`);
    }
  }
}

/** The data of an event that is JSON text. */
export function payload<S extends Schema>(content: S): Schema<ValueOf<S>, InputOf<S>> {
  return new Payload(content) as Schema<ValueOf<S>, InputOf<S>>;
}
