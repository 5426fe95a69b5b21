import {
  type IncomingHttpHeaders,
  type IncomingMessage,
  Agent as PlainAgent,
  globalAgent as plainDefault,
  request as plainRequest,
} from "node:http";
import { Agent as SecureAgent, globalAgent as secureDefault, request as secureRequest } from "node:https";
import { BlockList, isIPv4, type Socket, setDefaultAutoSelectFamilyAttemptTimeout } from "node:net";
import { pipeline, type Readable, type Transform } from "node:stream";
import { createBrotliDecompress, createGunzip, createInflate } from "node:zlib";
import { isLoopbackHostname } from "../gateway/url-safety.ts";
import { mayTrustSystem, systemTrust } from "./system-trust.ts";

// If a server has several addresses, Node.js gives up each one but the last after a quarter of a second. By phone or
// satellite, connecting takes longer, and the last one is often an IPv6 address that can't be reached from there.
setDefaultAutoSelectFamilyAttemptTimeout(2000);

export interface HttpRequest {
  method?: string;
  headers?: Readonly<Record<string, string>>;
  /** A stream is sent at the receiver's pace. */
  body?: string | Uint8Array | Readable;
  /** Ends the exchange at any time, also while the answer's body is read. */
  signal?: AbortSignal;
}

export interface HttpAnswer {
  status: number;
  headers: IncomingHttpHeaders;
  /** The decoded body. Read it to its end, or destroy it. */
  body: Readable;
}

/**
 * Sends a request and answers as soon as the head has arrived. Has no time limit, follows no redirects and does not
 * change the path.
 */
export async function exchange(url: string, options: HttpRequest = {}): Promise<HttpAnswer> {
  for (;;) {
    try {
      return await attempt(url, options);
    } catch (error) {
      if (!(error instanceof BadConnection) || options.signal?.aborted) throw error;
    }
  }
}

/** The server has got nothing of the request, and another connection may be better. */
class BadConnection extends Error {}

/**
 * Methods that may be repeated without another effect. All others are sent only once, since after a lost answer it is
 * unknown whether the server has carried them out.
 */
const REPEATABLE = new Set(["GET", "HEAD", "PUT", "DELETE"]);

/**
 * Shorter than servers keep an idle connection, so that requests rarely meet a closed one. A server that makes us ask and
 * does not answer must not use up the files that the host may have open.
 */
const KEPT = { keepAlive: true, timeout: 1000, maxSockets: 256 };

/**
 * Only Node.js from 22.21 and 24.5 on knows proxies. It refuses a setting that is no address. The proxy may take longer to
 * reach a server than a connection may be idle, so that limit is set only once it is.
 */
function throughProxy<Agent extends PlainAgent>(create: (options: object) => Agent): Agent {
  try {
    const agent = create({ ...KEPT, timeout: undefined, proxyEnv: process.env });
    return agent.on("free", (socket: Socket) => socket.setTimeout(KEPT.timeout));
  } catch {
    return create(KEPT);
  }
}

const exempt = (process.env.no_proxy || process.env.NO_PROXY || "").toLowerCase().split(/[\s,]+/);
const exemptSubnets = new BlockList();
for (const name of exempt) {
  const [, address = "", bits] = /^([\d.]+)\/([12]?\d|3[0-2])$/.exec(name) ?? [];
  if (isIPv4(address)) exemptSubnets.addSubnet(address, Number(bits));
}

/** Node.js knows no subnets, and takes "company.example" only for that one name. Other programs, such as git, do more. */
const isExempt = (host: string) =>
  exempt.some((name) => name !== "" && host.endsWith(`.${name}`)) ||
  (isIPv4(host) && exemptSubnets.check(host));

/** The shared agents use the proxy from the person's environment, which can't reach this machine itself. */
const protocols = {
  "http:": {
    send: plainRequest,
    agent: throughProxy((own) => new PlainAgent({ ...(plainDefault as SecureAgent).options, ...own })),
    direct: new PlainAgent(KEPT),
  },
  "https:": {
    send: secureRequest,
    agent: throughProxy((own) => new SecureAgent({ ...secureDefault.options, ...own })),
    direct: new SecureAgent(KEPT),
  },
};

function attempt(url: string, options: HttpRequest): Promise<HttpAnswer> {
  const { method = "GET", headers, body, signal } = options;
  return new Promise((answer, fail) => {
    signal?.throwIfAborted();
    const { send, ...address } = addressOf(url);
    const request = send({ ...address, method, headers: { ...headers } });
    let head: IncomingMessage | undefined;
    const abort = () => {
      (head ?? request).destroy(signal?.reason);
      // A request that still waits for a connection doesn't tell it.
      fail(signal?.reason);
    };
    signal?.addEventListener("abort", abort, { once: true });
    request.once("close", () => signal?.removeEventListener("abort", abort));
    request.once("response", (received) => {
      head = received;
      answer({ status: received.statusCode ?? 0, headers: received.headers, body: decoded(received) });
    });
    request.on("error", (error: NodeJS.ErrnoException) => {
      const wasReset = error.code === "ECONNRESET" || error.code === "EPIPE";
      // The server closed an idle connection at the moment of its reuse.
      const isStale = request.reusedSocket && wasReset && REPEATABLE.has(method);
      const isBad = mayTrustSystem(error, address.secureContext) || isStale;
      fail(isBad && !isStream(body) ? new BadConnection(error.message) : error);
    });
    // Errors are reported by the request's own events.
    if (isStream(body)) pipeline(body, request, () => {});
    else {
      // For some methods Node.js sends a body without its length.
      if (body !== undefined) request.setHeader("content-length", Buffer.byteLength(body));
      request.end(body);
    }
  });
}

/** The parts of a URL with an unchanged path: parsing would resolve dots and change escapes. */
function addressOf(url: string) {
  const [, origin = "", path = ""] = /^(https?:\/\/[^/?#]*)([^#]*)/i.exec(url) ?? [];
  const { protocol, hostname, port } = new URL(origin);
  const { send, agent, direct } = protocols[protocol as keyof typeof protocols];
  return {
    send,
    agent: isLoopbackHostname(hostname) || isExempt(hostname) ? direct : agent,
    secureContext: systemTrust(),
    host: hostname.replace(/^\[|\]$/g, ""),
    port,
    // Signs that no request can carry are escaped, as browsers do.
    path: (path.startsWith("/") ? path : `/${path}`).replace(/[^\x21-\x7e]+/g, (signs) =>
      encodeURIComponent(Buffer.from(signs).toString()),
    ),
  };
}

function decoded(head: IncomingMessage): Readable {
  const decoder = decoderFor(head.headers["content-encoding"]);
  const body = decoder ? pipeline(head, decoder, () => {}) : head;
  // An error before anyone reads must not crash the process; the reader gets it later.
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
