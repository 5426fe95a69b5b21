import { once } from "node:events";
import { createServer, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { onTestFinished } from "vitest";

export interface Received {
  method: string;
  /** Path and query. */
  url: string;
  headers: IncomingMessage["headers"];
  body: string;
}

export interface Reply {
  status?: number;
  headers?: Record<string, string>;
  /** An object is sent as JSON. */
  body?: unknown;
  /** Milliseconds before the answer. */
  wait?: number;
  /** The body's end never comes. */
  endless?: boolean;
  /** The connection breaks in place of an answer. */
  lost?: boolean;
}

/** Answers every request with the next reply, the last one again and again, until the test is over. */
export async function localServer(...replies: Reply[]): Promise<{ url: string; received: Received[] }> {
  const received: Received[] = [];
  const server = createServer(async (request, response) => {
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk as Buffer);
    const { method = "", url = "", headers } = request;
    received.push({ method, url, headers, body: Buffer.concat(chunks).toString("utf8") });
    const {
      status = 200,
      headers: own,
      body,
      wait = 0,
      endless,
      lost,
    } = replies[Math.min(received.length, replies.length) - 1] ?? {};
    await new Promise((resolve) => setTimeout(resolve, wait));
    if (lost) return void response.destroy();
    const json = typeof body === "object" || own === undefined;
    response.writeHead(status, { ...(json ? { "content-type": "application/json" } : {}), ...own });
    const text = typeof body === "string" ? body : JSON.stringify(body);
    if (endless) response.write(text);
    else response.end(text);
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  onTestFinished(async () => {
    server.closeAllConnections();
    server.close();
  });
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, received };
}
