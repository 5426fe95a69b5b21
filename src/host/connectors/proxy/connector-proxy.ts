import { randomUUID } from "node:crypto";
import { once } from "node:events";
import type { IncomingMessage, ServerResponse } from "node:http";
import { t } from "../../../shared/language/ui-language.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";
import { exchange, type HttpAnswer } from "../../http/http-exchange.ts";
import type { AccessTokens } from "../oauth/access-tokens.ts";
import { type LocalServer, startLocalServer } from "../protocol/local-server.ts";
import { readOauthCredential } from "../servers/credentials-file.ts";
import { EndpointRewriter } from "./endpoint-rewriter.ts";
import { type McpProxyRoute, RouteTable } from "./route-table.ts";

/**
 * Bodies are held in memory up to this size, because a request may have to be sent a second time
 * with a renewed token.
 */
const MAX_PROXY_BODY_BYTES = 4_194_304;

/** Headers of a child's request that never reach the server. */
const STRIPPED = [
  ...["authorization", "cookie", "origin", "referer", "host", "connection", "keep-alive"],
  ...["proxy-authenticate", "proxy-authorization", "te", "trailer", "transfer-encoding", "upgrade"],
  ...["content-length", "accept-encoding", "x-forwarded-for", "x-forwarded-host", "x-real-ip"],
];
/**
 * Other headers of the answer are dropped. A content-length, for example, would be wrong once the
 * address in a stream has been replaced.
 */
const FORWARDED_RESPONSE = [
  "content-type",
  "mcp-session-id",
  "mcp-protocol-version",
  "location",
  "retry-after",
];
const SERVER_SETTINGS = { requestTimeout: 0, headersTimeout: 30_000, keepAliveTimeout: 60_000 };

/**
 * Passes the agent's requests on to remote connectors and adds the person's credentials, so that no child ever holds
 * one. A child only gets an address that can't be guessed.
 */
export class ConnectorProxy {
  readonly #tokens: AccessTokens;
  /**
   * Slashes at both ends let `#handle` cut the whole prefix off a path; `ensure` leaves out the
   * last one.
   */
  readonly #secret = `/${randomUUID()}/`;
  readonly #routes = new RouteTable();
  #server: LocalServer | undefined;

  constructor(tokens: AccessTokens) {
    this.#tokens = tokens;
  }

  get active(): boolean {
    return this.#server !== undefined;
  }

  /** The address below which all routes are. The first call starts the server. */
  async ensure(): Promise<string> {
    // Assigned before the first await, so calls that overlap share one server and wait for the
    // same port.
    this.#server ??= startLocalServer((request, response) => {
      this.#handle(request, response).catch((error) => fail(request, response, 500, errorMessage(error)));
    }, SERVER_SETTINGS);
    const server = this.#server;
    const port = await server.port;
    if (port !== undefined) return `http://127.0.0.1:${port}${this.#secret.slice(0, -1)}`;
    // During the wait, `dispose` and another `ensure` may have put a new server here, which must
    // stay. Clearing the failed one lets the next call try again.
    if (this.#server === server) this.#server = undefined;
    throw new Error(
      t(
        "Não foi possível abrir a porta local do proxy de conectores.",
        "Couldn't open the connector proxy's local port.",
      ),
    );
  }

  /** Adds a route and answers its part of the address. */
  register(route: McpProxyRoute): string {
    return this.#routes.register(route);
  }

  /**
   * The secret and the routes stay, so tokens handed out earlier still fit after a later `ensure`,
   * though the port may differ.
   */
  dispose(): void {
    this.#server?.close();
    this.#server = undefined;
  }

  async #handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { url = "", method: sent = "" } = request;
    const gone = new AbortController();
    // This also fires after a complete answer, when there is nothing left to abort. If the client
    // leaves early, it ends the upstream request.
    response.once("close", () => gone.abort());
    // What follows the prefix is taken whole, so a query string would become part of the token and
    // match no route.
    const token = url.startsWith(this.#secret) ? url.slice(this.#secret.length) : "";
    const route = this.#routes.use(token);
    if (!route) return fail(request, response, 404, "Not found.");
    const method = sent.toUpperCase();
    if (!["GET", "POST", "DELETE"].includes(method)) {
      return fail(request, response, 405, "Method not allowed.");
    }
    const body = await readBody(request);
    // A body that broke off ends here as well, since `readBody` doesn't tell the two cases apart.
    if (!body) return fail(request, response, 413, bodyTooLarge());

    const send = (bearer: string | undefined) =>
      exchange(route.upstreamUrl, {
        method,
        headers: upstreamHeaders(request, route, bearer),
        signal: gone.signal,
        ...(method !== "GET" && body.length > 0 && { body }),
      });
    let answer: HttpAnswer;
    try {
      const bearer = route.oauth ? await this.#tokens.tokenFor(route.name, route.upstreamUrl) : undefined;
      if (route.oauth && bearer === undefined) return refuse(route, request, response);
      answer = await send(bearer);
      // One retry at most: the second answer is passed on whatever its status. A 401 on a route
      // without `oauth` goes to the client as it is. The first body is destroyed because nobody
      // will read it.
      if (answer.status === 401 && bearer !== undefined) {
        answer.body.destroy();
        const renewed = await this.#tokens.renew(route.name, bearer, route.upstreamUrl);
        if (renewed === undefined) return refuse(route, request, response);
        answer = await send(renewed);
      }
    } catch (error) {
      if (gone.signal.aborted) return void response.destroy();
      const reason = errorMessage(error);
      const message = t(`Falha ao contatar o servidor: ${reason}`, `Failed to contact the server: ${reason}`);
      return fail(request, response, 502, message);
    }
    const pathFor = (endpoint: string) => {
      // The child route keeps the headers and `oauth` of its stream, but as "http" its own answers
      // pass without rewriting. If the stream's route has been dropped meanwhile, there is no
      // token and the rewriter puts in an address that leads nowhere.
      const child = this.#routes.registerChild(token, { ...route, transport: "http", upstreamUrl: endpoint });
      return child && this.#secret + child;
    };
    await passOn(answer, response, route, pathFor, gone.signal);
  }
}

/** The whole body; undefined when it is too large or breaks off. */
async function readBody(request: IncomingMessage): Promise<Buffer | undefined> {
  const pieces: Buffer[] = [];
  let size = 0;
  try {
    // Leaving the loop early would otherwise destroy the request and its connection before the 413
    // could be sent.
    for await (const piece of request.iterator({ destroyOnReturn: false })) {
      size += piece.length;
      if (size > MAX_PROXY_BODY_BYTES) return undefined;
      pieces.push(piece);
    }
  } catch {
    return undefined;
  }
  return Buffer.concat(pieces);
}

function upstreamHeaders(
  { headersDistinct }: IncomingMessage,
  { headers, oauth }: McpProxyRoute,
  bearer: string | undefined,
): Record<string, string> {
  // By lower-case name, so that a header never goes out twice.
  const sent = new Map<string, string>();
  for (const [name, values = []] of Object.entries(headersDistinct)) {
    if (!STRIPPED.includes(name)) sent.set(name, values.join(", "));
  }
  // These come after the child's headers and replace them: "X-Api-Key" of the route overwrites
  // "x-api-key" of the request. With `oauth`, a configured authorization is left out, so the
  // bearer is the only one.
  for (const [name, value] of Object.entries(headers)) {
    const key = name.toLowerCase();
    if (!(oauth && key === "authorization")) sent.set(key, value);
  }
  if (bearer !== undefined) sent.set("authorization", `Bearer ${bearer}`);
  return Object.fromEntries(sent);
}

async function passOn(
  answer: HttpAnswer,
  response: ServerResponse,
  { name, transport, upstreamUrl }: McpProxyRoute,
  pathFor: (endpoint: string) => string | undefined,
  gone: AbortSignal,
): Promise<void> {
  const head: Record<string, string> = { "cache-control": "no-cache" };
  for (const header of FORWARDED_RESPONSE) {
    const value = answer.headers[header];
    if (value !== undefined) head[header] = value.toString();
  }
  response.writeHead(answer.status, head);
  // Sent at once, since clients wait for the head of a stream even when it has no events yet.
  response.flushHeaders();
  const isStream = head["content-type"]?.includes("text/event-stream") ?? false;
  const rewriter =
    transport === "sse" && isStream ? new EndpointRewriter(name, upstreamUrl, pathFor) : undefined;
  try {
    for await (const chunk of answer.body) {
      const out = rewriter ? rewriter.push(chunk) : chunk;
      // The rewriter answers an empty string while it holds back an unfinished event. When the
      // client reads slowly, the loop pauses here; the signal ends the wait if the client has
      // left, as "drain" would then not come.
      if (out.length > 0 && !response.write(out)) await once(response, "drain", { signal: gone });
    }
    // The rewriter may still hold the start of an event that the stream never finished.
    response.end(rewriter?.end());
  } catch (error) {
    if (!gone.aborted) log("mcp", `upstream stream of ${name} failed:`, errorMessage(error));
    // The head is already out, so a broken connection is the one way left to show that the stream
    // is incomplete.
    response.destroy();
  }
}

function refuse({ name }: McpProxyRoute, request: IncomingMessage, response: ServerResponse): void {
  // The stored credential changes just the log, not the answer: it tells a grant that can't be
  // used from one that doesn't exist.
  if (readOauthCredential(name)) {
    log("mcp", `${name}: the stored grant can't be used for this address; no bearer sent`);
  }
  const message = t("O conector precisa de uma nova conexão.", "The connector needs a new sign-in.");
  fail(request, response, 401, message);
}

function fail(request: IncomingMessage, response: ServerResponse, status: number, message: string): void {
  // The rest of the request is read and dropped, so that the connection can serve the next one.
  request.resume();
  // Once the head is sent, neither status nor message can change, so the answer just ends.
  if (response.headersSent) return void response.end();
  response.writeHead(status, { "content-type": "application/json", "cache-control": "no-store" });
  response.end(JSON.stringify({ error: { message } }));
}

const bodyTooLarge = () => t("Corpo da requisição acima do limite.", "Request body above the limit.");
