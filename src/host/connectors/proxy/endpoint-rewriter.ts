import { StringDecoder } from "node:string_decoder";
import { log } from "../../diagnostics/log.ts";

/** How many characters of a stream are held back at most; a larger event can't be an address. */
const MAX_SSE_EVENT_BYTES = 1_048_576;

/**
 * In an event stream, replaces the address to which the client shall post by our own, made by `pathFor`. Without one
 * the client gets an address that leads nowhere. A stream names its address once; what follows passes unread.
 */
export class EndpointRewriter {
  readonly #name: string;
  readonly #upstreamUrl: string;
  readonly #pathFor: (endpoint: string) => string | undefined;
  readonly #decoder = new StringDecoder("utf8");
  /** The pieces of the event that has begun, and their length. */
  #held: string[] = [];
  #length = 0;
  #inspects = true;

  constructor(name: string, upstreamUrl: string, pathFor: (endpoint: string) => string | undefined) {
    this.#name = name;
    this.#upstreamUrl = upstreamUrl;
    this.#pathFor = pathFor;
  }

  push(chunk: Buffer): string {
    const text = this.#decoder.write(chunk);
    if (!this.#inspects) return text;
    // An event may end with a line end that came in parts.
    const before = this.#held.slice(-3).join("").slice(-3);
    this.#held.push(text);
    this.#length += text.length;
    if (this.#length > MAX_SSE_EVENT_BYTES) {
      this.#inspects = false;
      return this.#take();
    }
    if (!EVENT_END.test(before + text)) return "";
    const events = this.#take().split(EVENT_END);
    this.#held = [events.pop() ?? ""];
    this.#length = this.#held[0]?.length ?? 0;
    const passed = events.map((event) => this.#rewrite(event)).join("");
    return this.#inspects ? passed : passed + this.#take();
  }

  end(): string {
    return this.#rewrite(this.#take() + this.#decoder.end());
  }

  #take(): string {
    const text = this.#held.join("");
    this.#held = [];
    this.#length = 0;
    return text;
  }

  #rewrite(event: string): string {
    if (!this.#inspects || !/^event:\s*endpoint\s*$/m.test(event)) return event;
    this.#inspects = false;
    return event.replace(/^data:[^\r\n]*/m, (line) => `data: ${this.#replacement(line)}`);
  }

  #replacement(line: string): string {
    const endpoint = line.replace(/^data: ?/, "");
    if (!URL.canParse(endpoint, this.#upstreamUrl)) return NOWHERE;
    const url = new URL(endpoint, this.#upstreamUrl);
    if (url.origin === new URL(this.#upstreamUrl).origin) return this.#pathFor(url.href) ?? NOWHERE;
    log("mcp", `SSE endpoint of ${this.#name} points at another origin; dropped`);
    return NOWHERE;
  }
}

const NOWHERE = "/invalid";
const EVENT_END = /(\r?\n\r?\n)/;
