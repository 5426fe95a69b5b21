import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { Readable } from "node:stream";
import { t } from "../../../shared/language/ui-language.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asRecord, parseJson } from "../../../shared/text/json-values.ts";
import { log } from "../../diagnostics/log.ts";
import { applyCredential } from "../../gateway/credential.ts";
import { readBoundedText } from "../../http/bounded-text.ts";
import { exchange, type HttpAnswer } from "../../http/http-exchange.ts";
import { gatewayEndpoint, missingCredential, noteUnauthorized } from "../../settings/credential-provider.ts";
import { type ByteFilter, createResponsesSseNormalizer } from "./event-stream-filter.ts";
import { listenOnLoopback } from "./loopback-port.ts";
import { rewriteBody } from "./request-body.ts";

/** The gateway's network answers this for a moment while its routes change. */
const NO_ROUTE_MESSAGE = "no Route matched with those values";
const NO_ROUTE_RETRY_DELAYS_MS = [2_000, 4_000, 6_000];

/**
 * Request headers that are not passed on: those of the connection itself, the length (the body may change), the
 * child's placeholder for a credential, and the encoding (the child gets the decoded body).
 */
const HOP_BY_HOP = [
  ...["host", "connection", "keep-alive", "proxy-authenticate", "proxy-authorization", "te", "trailer"],
  ...["transfer-encoding", "upgrade", "content-length", "authorization", "accept-encoding"],
];

const SERVER_SETTINGS = { requestTimeout: 0, headersTimeout: 30_000, keepAliveTimeout: 60_000 };

interface Shim {
  url: Promise<string>;
  stop(): void;
}

/** One for the whole process; all its harness children get the address. */
let current: Shim | undefined;

/** The address of a local model provider that adds the credential, so that no child ever has it. */
export function ensureShim(): Promise<string> {
  if (current) return current.url;
  const shim = startShim(() => forget(shim));
  current = shim;
  shim.url.catch(() => forget(shim));
  return shim.url;
}

/** Children that have the address can't reach the gateway any more. */
export function stopShim(): void {
  const shim = current;
  current = undefined;
  shim?.stop();
}

function forget(shim: Shim): void {
  if (current === shim) current = undefined;
}

function startShim(onFailure: () => void): Shim {
  // A secret first part of the path: requests without it are refused.
  const capability = randomUUID();
  let stopped = false;
  const server = createServer(SERVER_SETTINGS, (request, response) => {
    handle(capability, request, response).catch((error) => {
      answerError(request, response, 500, errorMessage(error));
    });
  });
  const close = () => {
    server.closeAllConnections();
    server.close();
  };
  const open = async () => {
    const port = await listenOnLoopback(server);
    if (stopped) {
      close();
      throw new Error(
        t("A inicialização do proxy local foi interrompida.", "The local proxy startup was stopped."),
      );
    }
    if (port === null) {
      throw new Error(
        t("Não foi possível abrir a porta local do proxy.", "Couldn't open the proxy's local port."),
      );
    }
    server.on("error", (error) => {
      log("shim", "servidor local falhou:", errorMessage(error));
      close();
      onFailure();
    });
    return `http://127.0.0.1:${port}/${capability}`;
  };
  const url = open();
  const stop = () => {
    stopped = true;
    // If the server is still starting, it is closed once it listens.
    url.then(close, () => undefined);
  };
  return { url, stop };
}

async function handle(capability: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const rest = targetAfter(`/${capability}`, request.url ?? "/");
  if (rest === undefined) return answerError(request, response, 404, "Not found.");
  const { baseUrl, credential } = gatewayEndpoint();
  if (!credential) return answerError(request, response, 401, missingCredential().message);

  const gone = new AbortController();
  response.once("close", () => gone.abort());
  // If the body breaks off, the client no longer waits for an answer.
  const received = await readBody(request).catch(() => undefined);
  if (!received) return drop(response);

  const method = (request.method ?? "GET").toUpperCase();
  const sendsBody = method !== "GET" && method !== "HEAD";
  const isResponses = isResponsesPath(rest);
  const body = isResponses && sendsBody ? rewriteBody(received) : received;
  const send = () =>
    exchange(baseUrl + rest, {
      method,
      headers: applyCredential(forwardedHeaders(request), credential),
      signal: gone.signal,
      ...(sendsBody && body.length > 0 && { body }),
    });

  for (let attempt = 0; ; attempt++) {
    let answer: HttpAnswer;
    try {
      answer = await send();
    } catch (error) {
      if (gone.signal.aborted) return drop(response);
      const reason = errorMessage(error);
      const message = t(
        `Falha ao contatar o endpoint: ${reason}`,
        `Failed to contact the endpoint: ${reason}`,
      );
      return answerError(request, response, 502, message);
    }
    if (answer.status !== 404) {
      if (answer.status === 401) noteUnauthorized({ baseUrl, fingerprint: credential.fingerprint });
      return passOn(answer, response, isResponses, gone.signal);
    }

    const refusal = await readBoundedText(answer.body).catch(() => undefined);
    if (refusal === undefined) return drop(response);
    const pause = NO_ROUTE_RETRY_DELAYS_MS[attempt];
    if (pause === undefined || !isNoRouteBody(refusal)) {
      response.writeHead(404, answerHead(answer)).end(refusal);
      return;
    }
    const count = `${attempt + 1}/${NO_ROUTE_RETRY_DELAYS_MS.length}`;
    log("shim", `the gateway edge matched no route; retrying in ${pause} ms (${count})`);
    await delay(pause, gone.signal);
    if (gone.signal.aborted) return drop(response);
  }
}

async function readBody(request: IncomingMessage): Promise<Buffer> {
  const pieces: Buffer[] = [];
  for await (const piece of request) pieces.push(piece);
  return Buffer.concat(pieces);
}

/**
 * The part of a request's target after the prefix, or undefined when the target is elsewhere. "/../" would lead to
 * other services of the gateway, which accept the credential too.
 */
function targetAfter(prefix: string, target: string): string | undefined {
  if (target === prefix) return "/";
  const rest = target.slice(prefix.length);
  if (!target.startsWith(prefix) || !/^[/?]/.test(rest)) return undefined;
  const [path = ""] = rest.split("?", 1);
  return /(?:^|[/\\]|%2f|%5c)(?:\.|%2e){2}(?:$|[/\\;]|%2f|%5c)/i.test(path) ? undefined : rest;
}

const isResponsesPath = (rest: string) => rest.replace(/\?.*$/s, "").replace(/\/+$/, "") === "/responses";

function forwardedHeaders(request: IncomingMessage): Record<string, string> {
  const headers: Record<string, string> = {};
  for (const [name, values] of Object.entries(request.headersDistinct)) {
    if (values && !HOP_BY_HOP.includes(name)) headers[name] = values.join(", ");
  }
  return headers;
}

const isNoRouteBody = (body: string) => asRecord(parseJson(body))?.message === NO_ROUTE_MESSAGE;

function delay(milliseconds: number, gone: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const finish = () => {
      clearTimeout(timer);
      gone.removeEventListener("abort", finish);
      resolve();
    };
    const timer = setTimeout(finish, milliseconds);
    gone.addEventListener("abort", finish);
  });
}

const answerHead = (answer: HttpAnswer) => ({
  "content-type": answer.headers["content-type"] ?? "application/json",
  "cache-control": "no-cache",
});

async function passOn(
  answer: HttpAnswer,
  response: ServerResponse,
  isResponses: boolean,
  gone: AbortSignal,
): Promise<void> {
  const head = answerHead(answer);
  response.writeHead(answer.status, head);
  // Sent at once: a model may think for a long time before its first byte, and the harness has a time limit for the
  // head.
  response.flushHeaders();
  const repairs = isResponses && head["content-type"].includes("text/event-stream");
  try {
    await stream(answer.body, response, repairs ? createResponsesSseNormalizer() : AS_IT_COMES, gone);
  } catch (error) {
    if (!gone.aborted) log("shim", "upstream stream failed:", errorMessage(error));
    drop(response);
  }
}

const AS_IT_COMES: ByteFilter = { push: (chunk) => chunk, end: () => Buffer.alloc(0) };

async function stream(
  body: Readable,
  response: ServerResponse,
  filter: ByteFilter,
  gone: AbortSignal,
): Promise<void> {
  for await (const chunk of body) {
    const bytes = filter.push(chunk);
    if (bytes.length > 0 && !response.write(bytes)) await once(response, "drain", { signal: gone });
  }
  response.end(filter.end());
}

function answerError(
  request: IncomingMessage,
  response: ServerResponse,
  status: number,
  message: string,
): void {
  // The rest of the request is read and dropped, so that the connection can serve the next one.
  request.resume();
  if (response.headersSent) response.end();
  else {
    response.writeHead(status, { "content-type": "application/json" });
    response.end(JSON.stringify({ error: { message } }));
  }
}

const drop = (response: ServerResponse): void => {
  response.destroy();
};
