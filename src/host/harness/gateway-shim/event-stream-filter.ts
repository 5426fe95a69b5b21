import { asRecord } from "../../../shared/text/json-values.ts";
import { ResponsesStream } from "./responses-stream.ts";

const LINE_FEED = 0x0a;
const CARRIAGE_RETURN = 0x0d;
const DATA = "data:";
/** How nearly every line of an answer begins. */
const TEXT_DELTA = 'data: {"type":"response.output_text.delta"';

/** What an answer's body passes through, chunk by chunk. */
export interface ByteFilter {
  /** The bytes to write now; possibly none. */
  push(chunk: Buffer): Buffer;
  /** The last bytes, once the body has ended. */
  end(): Buffer;
}

/**
 * Passes an event stream through `ResponsesStream`. Works on the bytes: what need not change is never decoded and
 * encoded again, and a chunk that needs no change is handed on as it is.
 */
export function createResponsesSseNormalizer(): ByteFilter {
  const lines = new DataLines();
  /** The beginning of a line whose end has not come yet. */
  let unfinished: Buffer[] = [];

  return {
    push(chunk) {
      let end = chunk.indexOf(LINE_FEED);
      if (end < 0) {
        unfinished.push(chunk);
        return EMPTY;
      }
      let bytes = chunk;
      if (unfinished.length > 0) {
        bytes = Buffer.concat([...unfinished, chunk]);
        end += bytes.length - chunk.length;
        unfinished = [];
      }

      const written: Buffer[] = [];
      let kept = 0;
      let start = 0;
      for (; end >= 0; end = bytes.indexOf(LINE_FEED, start)) {
        const lineEnd = end > start && bytes[end - 1] === CARRIAGE_RETURN ? end - 1 : end;
        const replacement = lines.replace(bytes, start, lineEnd);
        if (replacement !== undefined) {
          written.push(bytes.subarray(kept, start), replacement);
          kept = end + 1;
        } else if (lineEnd < end) {
          written.push(bytes.subarray(kept, lineEnd));
          kept = end;
        }
        start = end + 1;
      }
      if (start < bytes.length) unfinished.push(bytes.subarray(start));
      const rest = bytes.subarray(kept, start);
      return written.length === 0 ? rest : Buffer.concat([...written, rest]);
    },
    end: () => Buffer.concat([lines.end(), ...unfinished]),
  };
}

const EMPTY = Buffer.alloc(0);

class DataLines {
  readonly #stream = new ResponsesStream();
  /** A text delta in step with the gateway has only its number to tell, and that only when another event follows. */
  #unread: Buffer | undefined;

  /** What takes the place of a line, or undefined when it stays. */
  replace(bytes: Buffer, start: number, end: number): Buffer | undefined {
    if (bytes[start] !== DATA.charCodeAt(0)) return undefined;
    if (!this.#stream.drifted && bytes.toString("latin1", start, start + TEXT_DELTA.length) === TEXT_DELTA) {
      this.#unread = bytes.subarray(start, end);
      return undefined;
    }
    if (this.#unread) this.#decide(this.#unread);
    this.#unread = undefined;
    return this.#decide(bytes.subarray(start, end));
  }

  end(): Buffer {
    return encoded(this.#stream.drain());
  }

  #decide(line: Buffer): Buffer | undefined {
    const text = line.toString();
    const payload = text.startsWith(DATA) ? text.slice(DATA.length).trim() : "";
    if (!payload.startsWith("{")) return undefined;
    try {
      const event = asRecord(JSON.parse(payload));
      const decision = event ? this.#stream.handle(event) : "pass";
      return decision === "pass" ? undefined : encoded(decision);
    } catch {
      // No JSON: whoever reads the stream has to make sense of it.
      return undefined;
    }
  }
}

const encoded = (events: unknown[]) =>
  Buffer.from(events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join(""));
