/*
 * Runs a loopback HTTP server that carries JSON-RPC messages to one TaskServer over two
 * transports, each at an open and a private address. A request is recorded, offered to the
 * authorization server, matched by path and, on a private path, checked for admission before
 * transport code runs. The mcp path replies in the HTTP body; the messages path answers 202 and
 * sends its reply down the event stream that an earlier GET on the sse path opened. Task list,
 * sessions and streams are shared by both places, so a task added at the open address also shows
 * at the private one.
 */
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { text } from "node:stream/consumers";
import { listenOnLoopback } from "../../src/host/harness/gateway-shim/loopback-port.ts";
import { AuthorizationServer } from "./authorization-server.ts";
import { TaskServer } from "./task-server.ts";

export interface ConnectorServer {
  origin: string;
  /** The address that needs no sign-in. */
  openUrl: string;
  /** The address that needs a sign-in. */
  privateUrl: string;
  /** The same with the older transport, over one event stream. */
  openSseUrl: string;
  privateSseUrl: string;
  tasks: TaskServer;
  authorization: AuthorizationServer;
  /** The requests so far, with their headers. */
  requests: { method: string; path: string; headers: IncomingMessage["headers"] }[];
  /** Forgets all sessions, like a server that has restarted. Many servers then answer 400 instead of 404. */
  forgetSessions(status?: 400 | 404): void;
  close(): void;
}

/** Starts the practice connector on this port, or on a free one, with an open and a private address. */
export async function startConnectorServer(port?: number): Promise<ConnectorServer> {
  const tasks = new TaskServer();
  const authorization = new AuthorizationServer();
  const requests: ConnectorServer["requests"] = [];
  const sessions = new Set<string>();
  const streams = new Map<string, ServerResponse>();
  let origin = "";
  // The status for a session id that isn't in the set. It keeps the value of the latest
  // forgetSessions call.
  let unknownSession = 404;

  const answer = async (request: IncomingMessage, response: ServerResponse) => {
    const { method = "", headers } = request;
    const { pathname, searchParams } = new URL(request.url ?? "/", origin);
    requests.push({ method, path: pathname, headers });
    // This comes before the path check because the pattern below knows only the connector's own
    // paths and would answer 404 for a sign-in path.
    if (await authorization.answer(origin, request, response)) return;
    // Without a match the empty list leaves way undefined, which leads to the 404. "/private/sse"
    // gives place "private" and way "sse".
    const [, place, way] = /^\/(open|private)\/(mcp|sse|messages)$/.exec(pathname) ?? [];
    if (!way) return void response.writeHead(404).end();
    if (place === "private" && !authorization.admits(request)) {
      const metadata = `${origin}/.well-known/oauth-protected-resource`;
      response.writeHead(401, { "www-authenticate": `Bearer resource_metadata="${metadata}"` }).end();
      return;
    }
    if (way === "sse" && method === "GET") {
      const id = randomUUID();
      streams.set(id, response);
      response.writeHead(200, { "content-type": "text/event-stream" });
      // The first event tells the client where to post its messages. The id in that address leads
      // back to this response, which therefore stays open without an end().
      response.write(`event: endpoint\ndata: /${place}/messages?session=${id}\n\n`);
      return;
    }
    const session = headers["mcp-session-id"]?.toString();
    if (way === "mcp" && method === "DELETE") {
      sessions.delete(session ?? "");
      return void response.writeHead(204).end();
    }
    if (method !== "POST" || way === "sse") return void response.writeHead(405).end();
    const message: unknown = JSON.parse(await text(request));
    if (way === "messages") {
      const reply = tasks.answer(message);
      const stream = streams.get(searchParams.get("session") ?? "");
      // A notification has no reply, so nothing goes into the stream, but the POST still gets its
      // 202.
      if (reply) stream?.write(`event: message\ndata: ${JSON.stringify(reply)}\n\n`);
      return void response.writeHead(202).end();
    }
    // Only an id that was sent is checked. A request without one passes and receives a new id with
    // its reply, which is how a session begins.
    if (session !== undefined && !sessions.has(session)) {
      const error = { code: -32_000, message: "Bad Request: No valid session ID provided" };
      response.writeHead(unknownSession, { "content-type": "application/json" });
      return void response.end(JSON.stringify({ jsonrpc: "2.0", error, id: null }));
    }
    const reply = tasks.answer(message);
    if (!reply) return void response.writeHead(202).end();
    const id = session ?? randomUUID();
    sessions.add(id);
    response.writeHead(200, { "content-type": "application/json", "mcp-session-id": id });
    response.end(JSON.stringify(reply));
  };

  const server = createServer((request, response) => {
    // A failure while answering, such as a body that isn't JSON, drops the connection. Without
    // this catch it would be an unhandled rejection.
    answer(request, response).catch(() => response.destroy());
  });
  if (port !== undefined) await once(server.listen(port, "127.0.0.1"), "listening");
  // The origin can be set only now, because a free port is known only once the server listens. The
  // handler reads the variable at each request, so it sees this value.
  origin = `http://127.0.0.1:${port ?? (await listenOnLoopback(server))}`;
  return {
    ...{ origin, tasks, authorization, requests },
    openUrl: `${origin}/open/mcp`,
    privateUrl: `${origin}/private/mcp`,
    openSseUrl: `${origin}/open/sse`,
    privateSseUrl: `${origin}/private/sse`,
    forgetSessions(status = 404) {
      unknownSession = status;
      sessions.clear();
    },
    close() {
      // Event streams don't end by themselves, and an open one would keep the server from closing
      // fully.
      server.closeAllConnections();
      server.close();
    },
  };
}
