/*
 * Keeps one lazily opened MCP connection to a server and replaces it once it has ended. `request`
 * takes the current connection from `#connection`, which starts one through `#start` if there is
 * none, and waits until the handshake is done. The abort signal of `closing` ties the parts
 * together: whoever aborts it ends the transport and makes the connection forgotten, so the next
 * request starts afresh. `dispose` rules out any further connection.
 */
import { asArray, asRecord, asString, type JsonRecord } from "../../../shared/text/json-values.ts";
import { mcpAppCapabilities, mcpToolUiMetadata } from "../apps/tool-metadata.ts";
import { MCP_PROTOCOL_VERSION, METHOD_NOT_FOUND } from "../protocol/protocol-version.ts";
import { MAX_BYTES, MAX_TOOLS } from "./limits.ts";
import { SessionLost } from "./network-transport.ts";
import type { Transport } from "./transport.ts";

const MAX_PAGES = 64;
export const CLIENT_NAME = "subagent-tool-policy";

interface Connection {
  /**
   * Settles after the handshake, so no request can overtake `initialize`.
   */
  transport: Promise<Transport>;
  closing: AbortController;
}

/** A tool as its server lists it. */
export type ListedTool = JsonRecord & { name: string };

/**
 * A child's connection to one server, for as long as the child lives. If it has ended, because the server died or a
 * call was broken off, the next request opens another.
 */
export class ServerConnection {
  readonly #connect: (closing: AbortController) => Promise<Transport>;
  readonly #apps: boolean;
  #current: Connection | undefined;
  #disposed = false;

  constructor(connect: (closing: AbortController) => Promise<Transport>, apps: boolean) {
    this.#connect = connect;
    this.#apps = apps;
  }

  async request(method: string, params?: JsonRecord): Promise<unknown> {
    const { transport, closing } = this.#connection();
    try {
      return await (await transport).request(method, params);
    } catch (error) {
      if (!(error instanceof SessionLost)) throw error;
      // Aborting clears `#current`, so the next line opens a new connection. If several requests
      // lose the same session, the first one opens it and the others share it, as a second abort
      // does nothing. The repeated request gets no third try.
      closing.abort(error);
      return (await this.#connection().transport).request(method, params);
    }
  }

  /** All pages of the server's catalogue. Of a tool's `_meta` only what describes its interface is kept. */
  async listTools(): Promise<ListedTool[]> {
    const tools: ListedTool[] = [];
    // Cursors already followed; a server that repeats one would otherwise lead in circles.
    const seen = new Set<string>();
    let bytes = 0;
    let cursor: string | undefined;
    for (let page = 0; page < MAX_PAGES; page++) {
      const params = cursor === undefined ? undefined : { cursor };
      // A server that doesn't know the method counts as one with an empty catalogue.
      const answer = asRecord(await this.request("tools/list", params).catch(withoutTools));
      const listed = asArray(answer?.tools);
      if (!listed?.every(isTool)) throw new Error("Invalid MCP tool catalog");
      // Measured before `_meta` is cut down, so the limit applies to what the server sent, added
      // up over all pages.
      bytes += Buffer.byteLength(JSON.stringify(listed));
      tools.push(...listed.map(withUiAlone));
      if (bytes > MAX_BYTES || tools.length > MAX_TOOLS) {
        throw new Error("MCP tool catalog exceeds the size limit");
      }
      const next = answer?.nextCursor;
      if (next === undefined) return tools;
      if (typeof next !== "string" || seen.has(next)) throw new Error("Invalid MCP tool catalog cursor");
      seen.add(next);
      cursor = next;
    }
    // Reached when the 64th page still names another.
    throw new Error("MCP tool catalog exceeds the page limit");
  }

  /** Breaks off all requests that are under way. */
  interrupt(): void {
    this.#current?.closing.abort(new Error("MCP transport closed"));
  }

  dispose(): void {
    // Set before the interruption, so that a request that fails because of it can't open a new
    // connection.
    this.#disposed = true;
    this.interrupt();
  }

  #connection(): Connection {
    if (this.#disposed) throw new Error("MCP transport closed");
    if (this.#current) return this.#current;
    const closing = new AbortController();
    const current = { closing, transport: this.#start(closing) };
    const forget = () => {
      // A late abort of an old connection must not drop its successor.
      if (this.#current === current) this.#current = undefined;
    };
    closing.signal.addEventListener("abort", forget, { once: true });
    // Stored while the transport is still starting, so that requests made meanwhile share it
    // instead of starting a second one.
    this.#current = current;
    return current;
  }

  async #start(closing: AbortController): Promise<Transport> {
    try {
      const transport = await this.#connect(closing);
      const answer = await transport.request("initialize", {
        protocolVersion: MCP_PROTOCOL_VERSION,
        capabilities: mcpAppCapabilities(this.#apps),
        clientInfo: { name: CLIENT_NAME, version: "1" },
      });
      if (asString(asRecord(answer)?.protocolVersion) === null) {
        throw new Error("Invalid MCP initialization response");
      }
      await transport.notify("notifications/initialized");
      return transport;
    } catch (error) {
      // Ends a half-open transport and lets the next request try again, instead of keeping the
      // failed promise.
      closing.abort(error);
      throw error;
    }
  }
}

function withoutTools(error: Error): JsonRecord {
  if (asRecord(error.cause)?.code === METHOD_NOT_FOUND) return { tools: [] };
  throw error;
}

const isTool = (value: unknown): value is ListedTool => typeof asRecord(value)?.name === "string";

function withUiAlone({ _meta, ...tool }: ListedTool): ListedTool {
  const ui = mcpToolUiMetadata(_meta);
  return { ...(tool as ListedTool), ...(ui && { _meta: { ui } }) };
}
