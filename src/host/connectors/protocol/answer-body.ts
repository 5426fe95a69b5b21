import type { Readable } from "node:stream";
import { LineReader } from "../../streams/line-reader.ts";

/** One event of a stream that a server sends. */
interface ServerEvent {
  event: string;
  data: string;
}

/** The events as they come; each may have as many bytes as the limit says. An unfinished last one is dropped. */
export async function* readEvents(
  body: Readable,
  limit: number,
  tooLarge: () => Error,
): AsyncGenerator<ServerEvent> {
  const lines = new LineReader(limit);
  let event = "";
  let data: string[] = [];
  let size = 0;
  for await (const chunk of body) {
    const complete: ServerEvent[] = [];
    const fits = lines.read(chunk, (text) => {
      const line = text.replace(/\r$/, "");
      size += line.length;
      if (line === "") {
        if (event !== "" || data.length > 0)
          complete.push({ event: event || "message", data: data.join("\n") });
        event = "";
        data = [];
        size = 0;
      }
      const [, field, value = ""] = /^(event|data)(?:: ?(.*))?$/s.exec(line) ?? [];
      if (field === "event") event = value.trim();
      if (field === "data") data.push(value);
      return size <= limit;
    });
    yield* complete;
    if (!fits || size > limit) throw tooLarge();
  }
}
