import { StringDecoder } from "node:string_decoder";
import { log } from "../../diagnostics/log.ts";

/** How many characters of a stream are held back at most; a larger event can't be an address. */
const MAX_SSE_EVENT_BYTES = 1_048_576;

/**
 * In an event stream, replaces the address to which the client shall post by our own, made by `pathFor`. Without one
 * the client gets an address that leads nowhere.
 */
export class EndpointRewriter {
  readonly #name: string;
  readonly #upstreamUrl: string;
  readonly #pathFor: (endpoint: string) => string | undefined;
  readonly #decoder = new StringDecoder("utf8");
  #rest = "";
  #inspects = true;

  constructor(name: string, upstreamUrl: string, pathFor: (endpoint: string) => string | undefined) {
    this.#name = name;
    this.#upstreamUrl = upstreamUrl;
    this.#pathFor = pathFor;
  }

  push(chunk: Buffer): string {
    const text = this.#rest + this.#decoder.write(chunk);
    if (!this.#inspects || text.length > MAX_SSE_EVENT_BYTES) {
      this.#inspects = false;
      this.#rest = "";
      return text;
    }
    // No event ends in this chunk.
    if (!chunk.includes("\n")) {
      this.#rest = text;
      return "";
    }
    const events = text.split(/(\r?\n\r?\n)/);
    this.#rest = events.pop() ?? "";
    return events.map((event) => this.#rewrite(event)).join("");
  }

  end(): string {
    return this.#rewrite(this.#rest + this.#decoder.end());
  }

  #rewrite(event: string): string {
    if (!/^event:\s*endpoint\s*$/m.test(event)) return event;
    return event.replace(/^data:[^\r\n]*/gm, (line) => `data: ${this.#replacement(line)}`);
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
