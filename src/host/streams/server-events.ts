import { isCrowded } from "./incoming-bytes.ts";
import { LineReader } from "./line-reader.ts";

/** An event of a server-sent event stream. */
export interface ServerEvent {
  event: string;
  data: string;
}

/** The largest event that is accepted from any server. */
export const MAX_EVENT_BYTES = 16_777_216;

const eventTooLarge = () => new Error("An event of the stream is too large.");

/** The events as they arrive. An incomplete last one is dropped. */
export async function* readServerEvents(
  body: AsyncIterable<Buffer>,
  limit = MAX_EVENT_BYTES,
  tooLarge = eventTooLarge,
): AsyncGenerator<ServerEvent> {
  let event = "";
  let data: string[] = [];
  let size = 0;
  for await (const lines of readEventLines(body, limit, tooLarge)) {
    for (const line of lines) {
      size += line.length;
      if (size > limit) throw tooLarge();
      if (line === "") {
        const whole = data.join("\n");
        if (data.length > 1 && isCrowded(whole)) throw tooLarge();
        if (event !== "" || data.length > 0) yield { event: event || "message", data: whole };
        event = "";
        data = [];
        size = 0;
      }
      const [, field, value = ""] = /^(event|data)(?:: ?(.*))?$/s.exec(line) ?? [];
      if (field === "event") event = value.trim();
      if (field === "data") data.push(value);
    }
  }
}

/** The lines of an event stream, grouped as they arrived, for services that don't mark the end of an event. */
export async function* readEventLines(
  body: AsyncIterable<Buffer>,
  limit = MAX_EVENT_BYTES,
  tooLarge = eventTooLarge,
): AsyncGenerator<string[]> {
  const reader = new LineReader(limit);
  for await (const chunk of body) {
    const lines: string[] = [];
    const fits = reader.read(chunk, (line) => lines.push(line.endsWith("\r") ? line.slice(0, -1) : line) > 0);
    yield lines;
    if (!fits) throw tooLarge();
  }
}
