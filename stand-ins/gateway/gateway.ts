/*
 * Runs an HTTP server that imitates the gateway's services and lets its owner watch requests and
 * provoke failures. Each request is recorded, its body read, and its host, address and credential
 * checked; then a route returns an answer as plain data, and a matching fault can change how that
 * data is sent. Requests, complaints and batches are handed to the owner as the same arrays the
 * server fills, so they must be changed in place and not replaced.
 */
import { once } from "node:events";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo, Server as Port } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";
import { credentialFault } from "./account/credential.ts";
import { SignIn } from "./account/sign-in.ts";
import { UsageBook, usageRoutes } from "./account/usage.ts";
import { type CapturedBatch, captureRoutes } from "./capture.ts";
import { PracticeCloud } from "./cloud/sandbox-routes.ts";
import { type Fault, FaultList } from "./faults.ts";
import { modelRoutes } from "./model-routes.ts";
import { badRequest, Refusal } from "./refusal.ts";
import { type Answer, type Exchange, jsonBody, type Routes, routeFor } from "./route.ts";
import { skillRoutes } from "./skills/skills.ts";
import { speechRoutes } from "./speech.ts";

const BASE = "/api/v1/llm";
const BUDGETS = "/api/v1/budgeting";
/**
 * 64 MiB; a body of exactly this size still passes.
 */
const MAX_BODY_BYTES = 64 * 1024 * 1024;

interface GatewayOptions {
  /** 0, the default, uses any free port. A port that is already open is passed as an object. */
  port?: number | Port;
  /** Milliseconds between the pieces of a streamed text. */
  pace?: number;
  /** Lets another process simulate errors with POST /_play. */
  control?: boolean;
  /** Whether cloud sessions can create pull requests, whose addresses don't exist; true by default. */
  pullRequests?: boolean;
  /** The number of requests that are kept with their bodies; all by default. */
  keep?: number;
  /** Gets one line for each request, without its body and credential. */
  log?: (line: string) => void;
}

interface ReceivedRequest extends Exchange {
  path: string;
  /**
   * Stays 0 until sending has ended, then holds the status code of the response.
   */
  status: number;
  /** Still being answered. */
  open: boolean;
  /** The client disconnected before the answer was complete. */
  clientLeft: boolean;
}

export interface Gateway {
  origin: string;
  /** The base URL for the workbench's settings. */
  baseUrl: string;
  /**
   * Oldest first. With "keep" set, entries disappear from the front.
   */
  requests: ReceivedRequest[];
  /** Mistakes by clients. At its end a test checks that there are none. */
  complaints: string[];
  batches: CapturedBatch[];
  play(fault: Fault): void;
  /** Approves the newest sign-in, or the one with this code; false when none is pending. */
  approveSignIn(userCode?: string): boolean;
  refuseSignIn(userCode?: string): boolean;
  /** Makes a key or session token invalid. */
  revoke(secret: string): void;
  close(): Promise<void>;
}

/**
 * Created once for each gateway and shared by all its requests.
 */
interface State {
  routes: Routes;
  faults: FaultList;
  revoked: Set<string>;
  requests: ReceivedRequest[];
  complaints: string[];
  options: GatewayOptions;
}

export async function startGateway(options: GatewayOptions = {}): Promise<Gateway> {
  const signIn = new SignIn();
  const usage = new UsageBook();
  const faults = new FaultList();
  const batches: CapturedBatch[] = [];
  // The routes are built before the port is known. Sign-in therefore gets a function that reads
  // this object when it needs the origin, and the origin is filled in once the server listens.
  const place = { origin: "" };
  const cloud = new PracticeCloud({
    pace: options.pace ?? 0,
    opensPullRequests: options.pullRequests ?? true,
  });
  // The keys are a method and a path, such as "POST /_play". If two groups had the same key, the
  // later one would win.
  const routes: Routes = {
    ...signIn.routes(() => place.origin),
    ...modelRoutes(BASE, usage),
    ...usageRoutes(BASE, BUDGETS, usage),
    ...speechRoutes(BASE),
    ...skillRoutes(BASE),
    ...captureRoutes(batches),
    ...cloud.routes(),
    ...(options.control ? controlRoutes(faults) : {}),
  };
  const state: State = { routes, faults, revoked: new Set(), requests: [], complaints: [], options };
  const server = await listen(options.port ?? 0, (request, response) => {
    // A rejection that nobody handles would end the process, so it is logged and only this
    // connection is dropped.
    serve(state, request, response).catch((error) => {
      options.log?.(`gateway failed: ${error instanceof Error ? error.message : error}`);
      response.destroy();
    });
  });
  place.origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    origin: place.origin,
    baseUrl: place.origin + BASE,
    requests: state.requests,
    complaints: state.complaints,
    batches,
    play: (fault) => faults.add(fault),
    approveSignIn: (userCode) => signIn.decide("approved", userCode),
    refuseSignIn: (userCode) => signIn.decide("refused", userCode),
    revoke: (secret) => void state.revoked.add(secret),
    async close() {
      // Closing first stops new connections, then waits for the open ones. Those are cut next,
      // because an endless stream would otherwise keep the promise pending for good.
      const closed = new Promise((resolve) => server.close(resolve));
      server.closeAllConnections();
      cloud.close();
      await closed;
    },
  };
}

async function listen(
  port: number | Port,
  answer: (request: IncomingMessage, response: ServerResponse) => void,
): Promise<Server> {
  const server = createServer({ requestTimeout: 0 }, answer);
  if (typeof port === "number") server.listen(port, "127.0.0.1");
  else server.listen(port);
  // This also rejects when the server reports an error, so a port that is in use makes
  // startGateway fail with that error.
  await once(server, "listening");
  return server;
}

function controlRoutes(faults: FaultList): Routes {
  return {
    "POST /_play": {
      credential: "none",
      answer(exchange) {
        const fault = jsonBody(exchange);
        if (typeof fault.route !== "string") throw badRequest("route is missing");
        faults.add(fault as unknown as Fault);
        return { json: {} };
      },
    },
  };
}

async function serve(state: State, message: IncomingMessage, response: ServerResponse): Promise<void> {
  const began = performance.now();
  // The request line normally holds just a path and query, which can't be parsed without a base.
  // The host in this URL therefore isn't the one the client used.
  const url = new URL(message.url ?? "/", "http://127.0.0.1");
  const request: ReceivedRequest = {
    method: message.method ?? "GET",
    url,
    path: url.pathname,
    headers: message.headers,
    body: Buffer.alloc(0),
    status: 0,
    open: true,
    clientLeft: false,
  };
  state.requests.push(request);
  // With keep at 2 and three requests, one is removed from the front. Without keep the count is
  // negative infinity, which splice treats as 0. With keep at 0 even the current request leaves
  // the list, but it is still served through the local variable.
  state.requests.splice(0, state.requests.length - (state.options.keep ?? Number.POSITIVE_INFINITY));
  const client = new AbortController();
  // The event comes after a complete answer as well as after a lost connection; writableFinished
  // tells them apart. The abort ends every wait in send that would otherwise outlive the
  // connection.
  response.on("close", () => {
    request.open = false;
    request.clientLeft = !response.writableFinished;
    client.abort();
    const time = Math.round(performance.now() - began);
    const left = request.clientLeft ? ", the client left" : "";
    state.options.log?.(`gateway ${request.method} ${request.path} ${response.statusCode} ${time} ms${left}`);
  });
  let answer: Answer;
  try {
    request.body = await readBody(message);
    answer = answerTo(state, request);
  } catch (error) {
    // Nobody is left to answer, and returning here also leaves the faults unused.
    if (client.signal.aborted) return;
    answer = refusalAnswer(error);
  }
  // The route has already run, so its effects remain even if the fault replaces the answer: a
  // request that gets a simulated 503 still counts as usage.
  const fault = state.faults.take(request.path);
  // A failing status without its own content gets the same JSON form as a real refusal. With a
  // body or events, the fault's content is sent instead.
  if (fault?.status && fault.status >= 400 && fault.body === undefined && fault.events === undefined) {
    answer = refusalAnswer(new Refusal(fault.status, "played", "this failure was asked for"));
  }
  try {
    await send(response, answer, fault, state.options.pace ?? 0, client.signal);
  } catch (error) {
    // When the client leaves, the waits in send reject. That is a normal end; other errors go on
    // to startGateway, which drops the connection.
    if (!client.signal.aborted) throw error;
  } finally {
    request.status = response.statusCode;
  }
}

async function readBody(message: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of message) {
    size += chunk.length;
    if (size > MAX_BODY_BYTES) throw new Refusal(413, "too_large", "the body is too large");
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

/**
 * Checks in a fixed order: host, address, credential, then the route's own rules. Refusals go into
 * the complaints, except for a wrong host and a 401, so a test with an invalid key still ends with
 * an empty list.
 */
function answerTo(state: State, request: ReceivedRequest): Answer {
  const { method, path, headers } = request;
  const complain = (refusal: Refusal) => {
    state.complaints.push(`${method} ${path}: ${refusal.message}`);
    return refusal;
  };
  // Refuse requests from web pages whose host name was made to point to this machine.
  if (!/^(?:127\.0\.0\.1|localhost)(?::\d+)?$/.test(headers.host ?? "")) {
    throw new Refusal(403, "forbidden_host", "this host name is not served");
  }
  const route = routeFor(state.routes, method, path);
  if (!route) throw complain(new Refusal(404, "not_found", "the practice gateway has no such address"));
  const fault = credentialFault(route.credential, headers, state.revoked);
  if (fault) throw fault.status === 401 ? fault : complain(fault);
  try {
    return route.answer(request);
  } catch (error) {
    throw error instanceof Refusal ? complain(error) : error;
  }
}

/** Repeats the message in every place where a client may look for it. */
function refusalAnswer(error: unknown): Answer {
  // Errors other than a Refusal become a 500 that contains their text, so the client still gets
  // JSON.
  const { status, code, message } =
    error instanceof Refusal ? error : new Refusal(500, "internal", `the practice gateway failed: ${error}`);
  return { status, json: { code, message, error: { code, message }, detail: message } };
}

async function send(
  response: ServerResponse,
  answer: Answer,
  fault: Fault | undefined,
  pace: number,
  signal: AbortSignal,
): Promise<void> {
  if (fault?.waitHead) await sleep(fault.waitHead, undefined, { signal });
  const ownBody = fault?.body !== undefined;
  // A fault's own body is never a stream, even if the client asked for one. An empty list of
  // events still counts as a stream.
  const streams = !ownBody && Boolean(fault?.events ?? answer.events ?? answer.live);
  const type = streams ? "text/event-stream" : answer.html && !ownBody ? "text/html" : "application/json";
  // Later entries win: the fault's headers replace the answer's, and those replace the defaults.
  // Names must be in lower case to match the keys here.
  response.writeHead(fault?.status ?? answer.status ?? 200, {
    "content-type": streams ? type : `${type}; charset=utf-8`,
    "cache-control": "no-store",
    ...answer.headers,
    ...fault?.headers,
  });
  let bytes = 0;
  let pieces = 0;
  for await (const { piece, wait } of piecesOf(answer, fault, pace, signal)) {
    // With a cut after 10 bytes and pieces of 6, the first goes out whole and leaves 4. The second
    // is shortened to 4, which equals the rest, so the connection breaks.
    const left = (fault?.cutAfterBytes ?? Number.POSITIVE_INFINITY) - bytes;
    const chunk = piece.subarray(0, left);
    // A full buffer pauses the loop until the client has read more. Without the signal, a client
    // that left would block it forever.
    if (!response.write(chunk)) await once(response, "drain", { signal });
    bytes += chunk.length;
    pieces++;
    if (chunk.length === left || pieces === fault?.cutAfterEvents) {
      // Give the client time to receive what was written before the connection breaks.
      await sleep(10, undefined, { signal });
      response.destroy();
      return;
    }
    if (wait > 0) await sleep(wait, undefined, { signal });
  }
  // Holds the response open until the connection closes. The abort that comes with it may reject
  // this wait, which serve ignores.
  if (fault?.endless) await once(response, "close", { signal });
  response.end();
}

async function* piecesOf(
  answer: Answer,
  fault: Fault | undefined,
  pace: number,
  signal: AbortSignal,
): AsyncGenerator<{ piece: Uint8Array; wait: number }> {
  const wait = fault?.waitPiece ?? 0;
  if (fault?.body !== undefined) yield { piece: asBytes(fault.body, ""), wait };
  else if (fault?.events) {
    for (const event of fault.events) yield { piece: asBytes(event, "event"), wait };
  } else if (answer.events) {
    for (const { text, delta } of answer.events) {
      // A fault's wait applies to every piece. Otherwise only text deltas are slowed: with a pace
      // of 20 they wait 20 ms and the other pieces 0.
      yield { piece: Buffer.from(text), wait: wait || (delta ? pace : 0) };
    }
  } else if (answer.live) {
    for await (const event of answer.live(signal)) yield { piece: Buffer.from(event), wait };
  } else yield { piece: asBytes(answer.bytes ?? answer.html ?? JSON.stringify(answer.json ?? {}), ""), wait };
}

/**
 * Bytes and texts stay as they are. As an event, an object is written under its own type, and the
 * blank line at the end completes it for the client.
 */
function asBytes(value: unknown, form: "event" | ""): Uint8Array {
  if (value instanceof Uint8Array) return value;
  if (typeof value === "string") return Buffer.from(value);
  const json = JSON.stringify(value);
  const type = (value as { type?: string }).type;
  return Buffer.from(form === "event" ? `event: ${type}\ndata: ${json}\n\n` : json);
}
