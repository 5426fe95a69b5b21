/*
 * Runs a local HTTP server that hands out registered HTML documents under random tokens, with
 * headers that limit what each page may load. `register` starts the server on first use, stores
 * the document and returns the address of its relay page; the request handler and `serves` resolve
 * addresses through the same token map. `release` makes an address invalid at once, while
 * `dispose` drops all entries and closes the server.
 */
import { randomBytes } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import type { McpAppCsp } from "../../../shared/connectors/connector-records.ts";
import { type LocalServer, startLocalServer } from "../protocol/local-server.ts";
import {
  mcpAppConnectionAllowlist,
  mcpAppContentSecurityPolicy,
  normalizeMcpAppCsp,
  PERMISSIONS_POLICY,
  proxyCsp,
  proxyDocument,
} from "./sandbox-policy.ts";

/**
 * Counts keys, and the registry passes view ids as keys: 16 apps with 8 views each reach it.
 */
const MAX_INSTANCES = 128;
const MAX_HTML_BYTES = 4_194_304;
const MAX_KEY_LENGTH = 256;
/**
 * 64 hex digits are the 32 random bytes of a token. The pattern is anchored and has no room for a
 * query, so an address ending in `/view?x` doesn't match.
 */
const DOCUMENT_PATH = /^\/([0-9a-f]{64})\/(proxy|view)$/;

interface SandboxEntry {
  key: string;
  token: string;
  html: string;
  csp: McpAppCsp;
}

interface SandboxAddress {
  sandboxUrl: string;
  sandboxOrigin: string;
}

/**
 * Serves the views of apps from an origin of their own, each below an address that can't be guessed: a relay page
 * that the workbench frames, and in it the view, which gets no origin at all.
 */
export class AppSandbox {
  /** By token. */
  readonly #entries = new Map<string, SandboxEntry>();
  #server: LocalServer | undefined;
  /** Known once the server listens. */
  #origin: string | undefined;

  async register(key: string, html: string, declared: unknown): Promise<SandboxAddress> {
    const isUsable = key !== "" && key.length <= MAX_KEY_LENGTH && Buffer.byteLength(html) <= MAX_HTML_BYTES;
    if (!isUsable) throw new Error("Invalid MCP App sandbox resource");
    const csp = normalizeMcpAppCsp(declared);
    if (csp.frameDomains && csp.frameDomains.length > 0) {
      throw new Error("MCP App remote frames are unavailable");
    }
    const sandboxOrigin = await this.#start();
    // No await follows from here to the `set`, so two registrations of one key at the same time
    // end up with the same token.
    const known = this.#find(key);
    // Registering the same content again returns the same address. The policies are compared in
    // normalized form.
    if (known && (known.html !== html || JSON.stringify(known.csp) !== JSON.stringify(csp))) {
      throw new Error("MCP App sandbox resource cannot change after registration");
    }
    if (!known && this.#entries.size >= MAX_INSTANCES) throw new Error("Too many MCP App sandbox instances");
    const token = known?.token ?? randomBytes(32).toString("hex");
    this.#entries.set(token, { key, token, html, csp });
    return { sandboxUrl: `${sandboxOrigin}/${token}/proxy`, sandboxOrigin };
  }

  release(key: string): void {
    const entry = this.#find(key);
    if (entry) this.#entries.delete(entry.token);
  }

  /** Whether a frame of the workbench may show this address. */
  serves(address: string): boolean {
    if (this.#origin === undefined || !URL.canParse(address)) return false;
    const { origin, pathname, search, username, password } = new URL(address);
    const isPlain = search === "" && username === "" && password === "";
    return origin === this.#origin && isPlain && this.#entryAt(pathname) !== undefined;
  }

  dispose(): void {
    this.#entries.clear();
    // A `register` still waiting for the port fails, as `#start` finds its server replaced. A
    // later one starts a new server.
    this.#origin = undefined;
    this.#server?.close();
    this.#server = undefined;
  }

  async #start(): Promise<string> {
    // Assigned before the await, so registrations at the same time share one server.
    this.#server ??= startLocalServer((request, response) => this.#answer(request, response));
    const server = this.#server;
    const port = await server.port;
    if (port === undefined || server !== this.#server) {
      // Forgets a server that got no port, so that the next call tries anew, but leaves one alone
      // that has been started since.
      if (server === this.#server) this.#server = undefined;
      throw new Error("MCP App sandbox stopped");
    }
    this.#origin = `http://127.0.0.1:${port}`;
    return this.#origin;
  }

  #answer({ method, url = "", headers }: IncomingMessage, response: ServerResponse): void {
    const entry = this.#entryAt(url);
    const origin = `http://${headers.host}`;
    if (method !== "GET" || !entry || origin !== this.#origin) {
      response.writeHead(404, { "cache-control": "no-store" }).end();
      return;
    }
    const isRelay = url.endsWith("/proxy");
    response.writeHead(200, {
      "content-type": "text/html; charset=utf-8",
      "content-security-policy": isRelay ? proxyCsp() : mcpAppContentSecurityPolicy(entry.csp),
      "connection-allowlist": mcpAppConnectionAllowlist(origin, isRelay ? {} : entry.csp),
      "permissions-policy": PERMISSIONS_POLICY,
      "referrer-policy": "no-referrer",
      "x-content-type-options": "nosniff",
      "cache-control": "no-store",
      "cross-origin-resource-policy": "cross-origin",
    });
    response.end(isRelay ? proxyDocument() : entry.html);
  }

  #entryAt(path: string): SandboxEntry | undefined {
    return this.#entries.get(DOCUMENT_PATH.exec(path)?.[1] ?? "");
  }

  #find(key: string): SandboxEntry | undefined {
    return [...this.#entries.values()].find((entry) => entry.key === key);
  }
}
