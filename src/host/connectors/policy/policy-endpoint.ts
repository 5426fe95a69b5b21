/*
 * Answers MCP requests over local HTTP for the tool sets registered with `serve`. A random path
 * stands for each set, and `configuration` writes these paths and the shared bearer token into the
 * JSON text that a client program reads. A POST has to pass the checks for token, path and load
 * before its body is parsed and `carryOut` answers it or forwards the tool call. A set must be
 * registered before `configuration` is called to appear in the text.
 */
import { randomBytes } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asRecord, type JsonRecord } from "../../../shared/text/json-values.ts";
import { readBoundedText } from "../../http/bounded-text.ts";
import { modelMcpToolResult } from "../apps/tool-metadata.ts";
import { type LocalServer, startLocalServer } from "../protocol/local-server.ts";
import { MCP_PROTOCOL_VERSION } from "../protocol/protocol-version.ts";
import { MAX_BYTES, MAX_REQUESTS } from "./limits.ts";
import { CLIENT_NAME, type ListedTool } from "./server-connection.ts";

const SETTINGS = { requestTimeout: 30_000, headersTimeout: 10_000 };
const REQUEST_TIMEOUT_MS = 120_000;

/** The tools of one server that a child may use. */
interface ServedTools {
  name: string;
  tools: readonly ListedTool[];
  /**
   * `carryOut` takes this function out of its object before calling it, so an implementation can't
   * rely on `this`.
   */
  call(params: JsonRecord): Promise<JsonRecord>;
}

/**
 * Offers a child's tools as plain MCP servers to a program that gets `configuration`. They open only with the bearer
 * token in it.
 */
export class PolicyEndpoint {
  /** Started when the configuration is first asked for. */
  #server: LocalServer | undefined;
  readonly #authorization = `Bearer ${randomBytes(32).toString("hex")}`;
  readonly #served = new Map<string, ServedTools>();
  /**
   * Accepted POSTs that are not finished, including those whose body is still being read.
   */
  #requests = 0;

  serve(tools: ServedTools): void {
    this.#served.set(`/${randomBytes(16).toString("hex")}`, tools);
  }

  /**
   * Later calls reuse the server and its port but list the sets anew. If two sets share a name,
   * the later one replaces the earlier in the text, because names become object keys.
   */
  async configuration(): Promise<string> {
    this.#server ??= startLocalServer((request, response) => void this.#answer(request, response), SETTINGS);
    const port = await this.#server.port;
    if (port === undefined) throw new Error("MCP policy server failed to bind");
    const servers = [...this.#served].map(([path, { name }]) => [
      name,
      {
        type: "http",
        url: `http://127.0.0.1:${port}${path}`,
        headers: { Authorization: this.#authorization },
        headerPolicy: "origin-locked",
        timeout: REQUEST_TIMEOUT_MS,
      },
    ]);
    return `${JSON.stringify({ mcpServers: Object.fromEntries(servers) }, null, 2)}\n`;
  }

  dispose(): void {
    this.#server?.close();
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const refuse = (status: number) => {
      // Drains a body that nobody will read, so that it doesn't hold up the connection.
      request.resume();
      response.writeHead(status).end();
    };
    if (request.headers.authorization !== this.#authorization) return refuse(401);
    const served = this.#served.get(request.url ?? "");
    // A GET gets 405 on known and unknown paths alike; a POST to an unknown path or a DELETE to a
    // known one gets 404.
    if (!served || request.method !== "POST") return refuse(request.method === "GET" ? 405 : 404);
    if (this.#requests >= MAX_REQUESTS) return refuse(429);
    // No await lies between the check and this line, so parallel requests can't push the count
    // past the limit.
    this.#requests += 1;
    // Stays null when the body can't be read or parsed, since the error then belongs to no known
    // request.
    let id: unknown = null;
    let outcome: JsonRecord;
    try {
      const tooLarge = () => new Error("MCP request exceeds the size limit");
      const frame = asRecord(JSON.parse(await readBoundedText(request, MAX_BYTES, tooLarge)));
      if (typeof frame?.method !== "string") throw new Error("Invalid MCP request");
      // A message without a usable id is a notification: it gets an empty 202 and is not carried
      // out. The `finally` below still lowers the count.
      if (typeof frame.id !== "string" && typeof frame.id !== "number") return refuse(202);
      id = frame.id;
      outcome = await carryOut(served, frame.method, asRecord(frame.params));
    } catch (error) {
      outcome = { error: { code: -32_000, message: errorMessage(error) } };
    } finally {
      this.#requests -= 1;
    }
    response.writeHead(200, { "content-type": "application/json" });
    response.end(JSON.stringify({ jsonrpc: "2.0", id, ...outcome }));
  }
}

async function carryOut(
  { tools, call }: ServedTools,
  method: string,
  params: JsonRecord | null,
): Promise<JsonRecord> {
  switch (method) {
    case "initialize": {
      const serverInfo = { name: CLIENT_NAME, version: "1" };
      return { result: { protocolVersion: MCP_PROTOCOL_VERSION, capabilities: { tools: {} }, serverInfo } };
    }
    case "ping":
      return { result: {} };
    case "tools/list":
      return { result: { tools } };
    case "tools/call":
      // Checked again for every call, since a client can name a tool that `tools/list` never
      // showed it.
      if (!params || !tools.some(({ name }) => name === params.name)) {
        return { error: { code: -32_602, message: "Tool is outside the child allowlist" } };
      }
      return { result: modelMcpToolResult(await call(params)) };
    default:
      return { error: { code: -32_601, message: "Method is outside the child tool policy" } };
  }
}
