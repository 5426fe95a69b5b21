import { asRecord } from "../../../shared/text/json-values.ts";
import { IncomingBytes } from "../../streams/incoming-bytes.ts";
import { MAX_EVENT_BYTES } from "../../streams/server-events.ts";
import { ResponsesStream } from "./responses-stream.ts";

const LINE_FEED = 0x0a;
const CARRIAGE_RETURN = 0x0d;
const DATA = "data:";
/** The beginning of most lines in an answer. */
const TEXT_DELTA = 'data: {"type":"response.output_text.delta"';

/** Changes an answer's body while it passes, chunk by chunk. */
export interface ByteFilter {
  /** The bytes to write now; possibly none. */
  push(chunk: Buffer): Buffer;
  /** The last bytes, once the body has ended. */
  end(): Buffer;
}

/**
 * Passes an event stream through `ResponsesStream`. Works on bytes: lines that stay the same are neither decoded nor
 * encoded again.
 */
export function createResponsesSseNormalizer(): ByteFilter {
  const lines = new DataLines();
  /** The beginning of an incomplete line. */
  const unfinished = new IncomingBytes(MAX_EVENT_BYTES);

  return {
    push(chunk) {
      let end = chunk.indexOf(LINE_FEED);
      if (!unfinished.add(chunk)) throw new Error("An event of the model's answer is too large.");
      if (end < 0) return EMPTY;
      const bytes = unfinished.take();
      end += bytes.length - chunk.length;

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
      if (start < bytes.length) unfinished.add(bytes.subarray(start));
      const rest = bytes.subarray(kept, start);
      return written.length === 0 ? rest : Buffer.concat([...written, rest]);
    },
    end: () => Buffer.concat([lines.end(), unfinished.take()]),
  };
}

const EMPTY = Buffer.alloc(0);

class DataLines {
  readonly #stream = new ResponsesStream();
  /**
   * The last text delta, if nothing in it needs a change. It is only parsed, for its number, when a changed event
   * follows.
   */
  #unread: Buffer | undefined;

  /** The replacement for a line, or undefined when it stays. */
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
      // Not JSON: passed on as it is.
      return undefined;
    }
  }
}

const encoded = (events: unknown[]) =>
  Buffer.from(events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join(""));
