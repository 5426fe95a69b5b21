import { type IncomingHttpHeaders, type IncomingMessage, request as plainRequest } from "node:http";
import { request as secureRequest } from "node:https";
import { pipeline, type Readable, type Transform } from "node:stream";
import { createBrotliDecompress, createGunzip, createInflate } from "node:zlib";

export interface HttpRequest {
  method?: string;
  headers?: Readonly<Record<string, string>>;
  /** A stream is sent as it comes, at the pace of the receiver. */
  body?: string | Uint8Array | Readable;
  /** Ends the exchange at any point, the reading of the answer's body included. */
  signal?: AbortSignal;
}

export interface HttpAnswer {
  status: number;
  headers: IncomingHttpHeaders;
  /** The decoded body as it arrives. Read it to its end, or destroy it. */
  body: Readable;
}

/**
 * One exchange of any length: it has no time-out of its own, follows no redirect and sends the path as it is written.
 * Answers as soon as the head of the answer is there.
 */
export async function exchange(url: string, options: HttpRequest = {}): Promise<HttpAnswer> {
  try {
    return await attempt(url, options);
  } catch (error) {
    // The server closed an idle connection at the moment of its reuse, and has seen nothing of the request.
    if (!(error instanceof StaleConnection) || options.signal?.aborted) throw error;
    return attempt(url, options, false);
  }
}

class StaleConnection extends Error {}

/** Doing these twice changes no more than doing them once. */
const REPEATABLE = new Set(["GET", "HEAD", "PUT", "DELETE"]);

/** A connection that had been closed shows at once; later the server may have done what it was asked for. */
const ROUND_TRIP_MS = 500;

function attempt(url: string, options: HttpRequest, reuse = true): Promise<HttpAnswer> {
  const { method = "GET", headers, body, signal } = options;
  return new Promise((answer, fail) => {
    signal?.throwIfAborted();
    const { send, ...address } = addressOf(url);
    const request = send({ ...address, method, headers: { ...headers }, ...(!reuse && { agent: false }) });
    let head: IncomingMessage | undefined;
    const abort = () => void (head ?? request).destroy(signal?.reason);
    signal?.addEventListener("abort", abort, { once: true });
    request.once("close", () => signal?.removeEventListener("abort", abort));
    request.once("response", (received) => {
      head = received;
      answer({ status: received.statusCode ?? 0, headers: received.headers, body: decoded(received) });
    });
    const begun = performance.now();
    request.on("error", (error: NodeJS.ErrnoException) => {
      const wasReset = error.code === "ECONNRESET" || error.code === "EPIPE";
      const mayRepeat = REPEATABLE.has(method) || performance.now() - begun < ROUND_TRIP_MS;
      const stale = request.reusedSocket && wasReset && mayRepeat;
      fail(stale && !isStream(body) ? new StaleConnection(error.message) : error);
    });
    // The request's own events tell how it went.
    if (isStream(body)) pipeline(body, request, () => {});
    else {
      // For some methods Node.js would send the body and not say that there is one.
      if (body !== undefined) request.setHeader("content-length", Buffer.byteLength(body));
      request.end(body);
    }
  });
}

/** The parts of a URL, its path untouched: parsing it would resolve dots and escape characters anew. */
function addressOf(url: string) {
  const [, origin = "", path = ""] = /^(https?:\/\/[^/?#]*)([^#]*)/i.exec(url) ?? [];
  const { protocol, hostname, port } = new URL(origin);
  return {
    send: protocol === "https:" ? secureRequest : plainRequest,
    host: hostname.replace(/^\[|\]$/g, ""),
    port,
    path: path.startsWith("/") ? path : `/${path}`,
  };
}

function decoded(head: IncomingMessage): Readable {
  const decoder = decoderFor(head.headers["content-encoding"]);
  const body = decoder ? pipeline(head, decoder, () => {}) : head;
  // A failure before anybody reads is no crash: the reader meets it when it comes.
  return body.on("error", () => {});
}

function decoderFor(encoding: string | undefined): Transform | null {
  switch (encoding?.trim().toLowerCase()) {
    case "gzip":
    case "x-gzip":
      return createGunzip();
    case "deflate":
      return createInflate();
    case "br":
      return createBrotliDecompress();
    default:
      return null;
  }
}

const isStream = (body: HttpRequest["body"]): body is Readable => typeof body === "object" && "pipe" in body;
