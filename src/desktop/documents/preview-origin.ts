/*
 * Runs a loopback HTTP server that hands out a fixed set of viewer files to registered frames.
 * Registering stores a random token, starts the server if needed and returns an address that
 * contains the token; releasing the frame makes that address invalid. Each request is checked for
 * its path, token, host and origin before a file is read, and the token is checked again before
 * the file is sent. Counters shared by all requests limit the open reads and the memory they
 * reserve. Stopping drops the registrations first and then closes the server, after which a new
 * registration can start another.
 */
import { randomBytes, randomUUID } from "node:crypto";
import { constants } from "node:fs";
import { type FileHandle, open, realpath } from "node:fs/promises";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { join } from "node:path";
import { isBelow } from "../../host/files/path-containment.ts";

import { listenOnLoopback } from "../../host/harness/gateway-shim/loopback-port.ts";

/**
 * The response limit holds for all answers in progress together. Two files of exactly 32 MiB do
 * not fit at once, because each reserves one extra byte.
 */
const DOCUMENT_PREVIEW_SANDBOX_LIMITS = Object.freeze({
  maxInstances: 16,
  maxPerOwner: 4,
  maxAssetBytes: 32 * 1024 * 1024,
  maxPendingReads: 8,
  maxResponseBytes: 64 * 1024 * 1024,
});

const HOST = "127.0.0.1";
const MAX_CONNECTIONS = 64;
const REQUEST_TIMEOUT_MS = 5000;
const LOOK_AT_TIMEOUTS_MS = 1000;
const MAX_OWNER_CHARS = 256;
const MAX_ASSET_CHARS = 512;

/**
 * The 64 digits are the 32 random bytes of a token in hexadecimal. An address with a query does
 * not match at all.
 */
const REQUEST = /^\/([0-9a-f]{64})\/([^?#]+)$/;
/**
 * Each part of the path must begin with a letter, a digit, "_" or "-", which rules out ".." and
 * hidden files. Percent signs do not match, so nothing needs decoding.
 */
const ASSET = /^assets(?:\/[A-Za-z0-9_-][A-Za-z0-9._-]*)+$/;
const SCRIPT = "text/javascript; charset=utf-8";
/**
 * Serves as the list of permitted files outside "assets" as well as the source of their types.
 */
const TYPES: Record<string, string> = {
  "index.html": "text/html; charset=utf-8",
  "viewer.js": SCRIPT,
  "pdf.worker.mjs": SCRIPT,
  "xlsx-worker.js": SCRIPT,
  "viewer.css": "text/css; charset=utf-8",
};
const ASSET_TYPES: Record<string, string> = {
  js: SCRIPT,
  mjs: SCRIPT,
  css: "text/css; charset=utf-8",
  wasm: "application/wasm",
  woff: "font/woff",
  woff2: "font/woff2",
  ttf: "font/ttf",
  otf: "font/otf",
  bcmap: "application/octet-stream",
  pfb: "application/octet-stream",
  bin: "application/octet-stream",
  json: "application/json",
  png: "image/png",
  jpg: "image/jpeg",
  jpeg: "image/jpeg",
  gif: "image/gif",
  webp: "image/webp",
  svg: "image/svg+xml",
};

/**
 * The sandbox lacks "allow-same-origin", so the page has an opaque origin and the browser sends
 * "null" as its Origin. The checks of requests rely on this value.
 */
const CONTENT_POLICY = [
  "default-src 'none'",
  "sandbox allow-scripts",
  "script-src 'self' 'wasm-unsafe-eval'",
  "style-src 'self' 'unsafe-inline'",
  "img-src data: blob:",
  "font-src 'self' data: blob:",
  "connect-src 'self' data:",
  "worker-src 'self' blob:",
  "frame-src 'none'",
  "object-src 'none'",
  "form-action 'none'",
  "base-uri 'none'",
].join("; ");
/**
 * An empty list, as in "camera=()", denies the feature to every origin.
 */
const PERMISSIONS_POLICY = [
  ...["camera", "microphone", "geolocation", "clipboard-read", "clipboard-write", "payment", "usb"],
  ...["serial", "hid", "bluetooth", "display-capture", "fullscreen", "publickey-credentials-get"],
]
  .map((feature) => `${feature}=()`)
  .join(", ");

interface PreviewFrame {
  id: string;
  url: string;
}

interface Registration {
  id: string;
  owner: string;
  token: string;
}

interface Listening {
  server: Server;
  origin: string;
}

/**
 * Serves only the page that draws documents, under a secret address for each frame. The page can run its scripts but
 * has no network; the surrounding page sends it the document.
 */
export class PreviewOrigin {
  readonly #folder: string;
  /**
   * Both maps hold the same registrations and must change together: requests look up the token,
   * callers release by id.
   */
  readonly #byToken = new Map<string, Registration>();
  readonly #byId = new Map<string, Registration>();
  /**
   * Set as soon as a start begins, so callers can share it; the field below is set only once the
   * server is listening.
   */
  #start: Promise<Listening> | undefined;
  #listening: Listening | undefined;
  #reads = 0;
  #reservedBytes = 0;

  constructor(folder: string) {
    this.#folder = folder;
  }

  async register(owner: string): Promise<PreviewFrame> {
    if (owner.trim() === "" || owner.length > MAX_OWNER_CHARS || /[\u0000-\u001f\u007f]/.test(owner)) {
      throw new Error("Invalid document preview sandbox owner");
    }
    const { maxInstances, maxPerOwner } = DOCUMENT_PREVIEW_SANDBOX_LIMITS;
    if (this.#byId.size >= maxInstances) throw new Error("Too many document preview sandbox instances");
    if ([...this.#byId.values()].filter((other) => other.owner === owner).length >= maxPerOwner) {
      throw new Error("Too many document preview sandboxes for this owner");
    }
    const registration = { id: randomUUID(), owner, token: randomBytes(32).toString("hex") };
    const { id, token } = registration;
    // Stored before the first await, so calls that run at the same time count towards the limits.
    this.#byToken.set(token, registration);
    this.#byId.set(id, registration);
    try {
      const { origin } = await this.#listen();
      // The frame may have been released while the server was starting, and its address would then
      // be useless.
      if (!this.#byId.has(id)) throw new Error("Document preview sandbox was released");
      return { id, url: `${origin}/${token}/index.html` };
    } catch (error) {
      this.release(id);
      throw error;
    }
  }

  release(id: string): void {
    // The token is found through the id, so this must come before the id is deleted.
    this.#byToken.delete(this.#byId.get(id)?.token ?? "");
    this.#byId.delete(id);
  }

  releaseOwner(owner: string): void {
    for (const registration of [...this.#byId.values()]) {
      if (registration.owner === owner) this.release(registration.id);
    }
  }

  /** Whether a frame may show this address at the moment. */
  isUrl(url: string): boolean {
    const origin = this.#listening?.origin;
    // The slash matters: without it an origin ending in ":80" would also match an address with
    // ":8080".
    if (!origin || !url.startsWith(`${origin}/`)) return false;
    const [, token = "", asset] = REQUEST.exec(url.slice(origin.length)) ?? [];
    return asset === "index.html" && this.#byToken.has(token);
  }

  async stop(): Promise<void> {
    this.#byToken.clear();
    this.#byId.clear();
    // The fields are cleared before any waiting. A caller still waiting for the start then notices
    // the change and fails, and a later registration begins afresh.
    const start = this.#start;
    this.#start = undefined;
    this.#listening = undefined;
    // Waits for a start that is still in progress, since its server must be closed too. A failed
    // start leaves nothing to close.
    const server = (await start?.catch(() => undefined))?.server;
    if (!server) return;
    const closed = new Promise((done) => server.close(done));
    // The close callback waits for open connections, so they are ended here instead of delaying
    // the stop.
    server.closeAllConnections();
    await closed;
  }

  /** Starts the server once for all callers; after a failure the next call tries again. */
  async #listen(): Promise<Listening> {
    this.#start ??= this.#open();
    const start = this.#start;
    try {
      const listening = await start;
      // The stop method may have run during the wait, and this server must then not be recorded as
      // listening.
      if (this.#start !== start) throw new Error("Document preview sandbox stopped");
      this.#listening = listening;
      return listening;
    } catch (error) {
      // Clears only its own attempt; another one may have begun in the meantime.
      if (this.#start === start) this.#start = undefined;
      throw error;
    }
  }

  async #open(): Promise<Listening> {
    const server = createServer(
      {
        headersTimeout: REQUEST_TIMEOUT_MS,
        requestTimeout: REQUEST_TIMEOUT_MS,
        connectionsCheckingInterval: LOOK_AT_TIMEOUTS_MS,
        // Requests without a host header reach the handler, which answers all invalid requests alike.
        requireHostHeader: false,
      },
      (request, response) => void this.#answer(request, response),
    );
    server.maxConnections = MAX_CONNECTIONS;
    // The server alone does not keep the process running.
    server.unref();
    const port = await listenOnLoopback(server);
    if (port === null) throw new Error("Document preview sandbox found no port");
    server.on("error", () => this.#lose(server));
    server.on("close", () => this.#lose(server));
    return { server, origin: `http://${HOST}:${port}` };
  }

  #lose(server: Server): void {
    // An old server may report its closing after a new one has started, and must not clear the
    // state of the new one.
    if (this.#listening?.server !== server) return;
    this.#listening = undefined;
    this.#start = undefined;
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // An error event without a listener would be thrown as an uncaught exception.
    response.on("error", () => {});
    response.setTimeout(REQUEST_TIMEOUT_MS, () => response.destroy());
    const [, token = "", path = ""] = REQUEST.exec(request.url ?? "") ?? [];
    const type = assetType(path);
    // A function rather than a value, because the answer can change while the file is being read.
    const isAllowed = () => this.#byToken.has(token) && this.#listening !== undefined;
    // A wrong path, token, host or origin gets the same answer, so a caller cannot tell which one
    // failed.
    if (!type || !isAllowed() || !this.#isFromFrame(request)) return refuse(response, 404);
    const { maxPendingReads, maxAssetBytes, maxResponseBytes } = DOCUMENT_PREVIEW_SANDBOX_LIMITS;
    if (this.#reads >= maxPendingReads) return refuse(response, 503);
    this.#reads += 1;
    let reserved = 0;
    let file: FileHandle | undefined;
    try {
      file = await this.#openAsset(path);
      const status = await file.stat();
      const { size } = status;
      if (!status.isFile()) return refuse(response, 404);
      if (size > maxAssetBytes) return refuse(response, 413);
      // One byte more, to notice that the file has grown.
      if (this.#reservedBytes + size + 1 > maxResponseBytes) return refuse(response, 503);
      // Set only after the limit has been checked, so the final block gives back exactly what was
      // added, or zero.
      reserved = size + 1;
      this.#reservedBytes += reserved;
      const { buffer, bytesRead } = await file.read(Buffer.alloc(reserved), 0, reserved, 0);
      // A file of 100 bytes is read with room for 101. Reading 101 means that it has grown and 99
      // that it has shrunk, and neither fits the length to be announced.
      if (bytesRead !== size) return refuse(response, bytesRead > maxAssetBytes ? 413 : 409);
      if (!isAllowed()) return refuse(response, 404);
      // Scripts, fonts and fetched files requested by the opaque page need this permission; the
      // page itself is opened by navigation and does not.
      const isForeign = path !== "index.html" && request.headers.origin === "null";
      response.writeHead(200, {
        "Content-Type": type,
        "Content-Length": size,
        "Content-Security-Policy": CONTENT_POLICY,
        "Connection-Allowlist": `("${this.#listening?.origin}/${token}/*");webrtc=block`,
        "Permissions-Policy": PERMISSIONS_POLICY,
        "Referrer-Policy": "no-referrer",
        "X-Content-Type-Options": "nosniff",
        "X-DNS-Prefetch-Control": "off",
        "Cache-Control": "no-store",
        "Cross-Origin-Resource-Policy": "cross-origin",
        ...(isForeign && { "Access-Control-Allow-Origin": "null" }),
      });
      // Holds the reservation until the connection has finished with the buffer. The listener is
      // added before the answer ends, so the event is not missed.
      const sent = new Promise((done) => response.once("close", done));
      response.end(buffer.subarray(0, size));
      await sent;
    } catch {
      refuse(response, 404);
    } finally {
      this.#reads -= 1;
      this.#reservedBytes -= reserved;
      await file?.close().catch(() => {});
    }
  }

  /** Whether the request comes from our frame: other sites that guess the port have another host name or origin. */
  #isFromFrame({ method, rawHeaders }: IncomingMessage): boolean {
    // The raw list alternates names and values, so values have odd positions. Unlike the parsed
    // headers it keeps repeated ones, and a second Host header is noticed.
    const valuesOf = (name: string) =>
      rawHeaders.filter((_, index) => index % 2 === 1 && rawHeaders[index - 1]?.toLowerCase() === name);
    const hosts = valuesOf("host");
    // A missing Origin is accepted, since the test of an empty list succeeds; one that is present
    // must be "null".
    return (
      method === "GET" &&
      hosts.length === 1 &&
      `http://${hosts[0]}` === this.#listening?.origin &&
      valuesOf("origin").every((origin) => origin === "null")
    );
  }

  async #openAsset(path: string): Promise<FileHandle> {
    // Links are resolved in both paths before they are compared, so a link within the folder
    // cannot lead out of it.
    const root = await realpath(this.#folder);
    const target = await realpath(join(root, path));
    if (!isBelow(root, target)) throw new Error("Outside");
    // Where the flag exists, opening fails if the last part of the path has become a link since it
    // was resolved.
    return open(target, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
  }
}

function assetType(path: string): string | undefined {
  // Looks at own keys only, so inherited names such as "constructor" are not taken for files.
  if (Object.hasOwn(TYPES, path)) return TYPES[path];
  if (path.length > MAX_ASSET_CHARS || !ASSET.test(path)) return undefined;
  // For "assets/a/b.wasm" this is "wasm". Without a dot the whole path remains, which is no key
  // because it contains a slash. Case matters, so "PNG" is refused.
  const extension = path.slice(path.lastIndexOf(".") + 1);
  return Object.hasOwn(ASSET_TYPES, extension) ? ASSET_TYPES[extension] : undefined;
}

function refuse(response: ServerResponse, status: number): void {
  // Once headers have been sent the status can no longer change, so a late failure is ignored
  // here.
  if (response.headersSent || response.destroyed) return;
  response.writeHead(status, { "Cache-Control": "no-store", "X-Content-Type-Options": "nosniff" }).end();
}
