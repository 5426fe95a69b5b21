/*
 * Carries JSON-RPC messages to an MCP server over HTTP and hands what comes back to an
 * `RpcChannel`. In the current protocol each post's own response holds the answers, either as JSON
 * or as an event stream. With type "sse", `listen` first opens a long-lived stream, which must
 * name the posting address before the transport is returned; answers then arrive there. The posts
 * share the endpoint, session id and protocol version, which server answers can change. Aborting
 * `closing` fails the channel.
 */
import { asRecord, asString, type JsonRecord } from "../../../shared/text/json-values.ts";
import { readBoundedText } from "../../http/bounded-text.ts";
import { exchange, type HttpAnswer } from "../../http/http-exchange.ts";
import { readServerEvents } from "../../streams/server-events.ts";
import { timeLimit } from "../../waiting/time-limit.ts";
import { MCP_PROTOCOL_VERSION } from "../protocol/protocol-version.ts";
import { MAX_BYTES } from "./limits.ts";
import { RpcChannel } from "./rpc-channel.ts";
import type { Transport, TransportOptions } from "./transport.ts";

/** The server no longer knows the session, so it has not carried out the request. */
export class SessionLost extends Error {}

/**
 * Posts each message. The answers come with the posts or, in the older version of the protocol, from one common
 * stream.
 */
export async function networkTransport(
  { url, type }: JsonRecord,
  headers: Record<string, string>,
  { timeout, stringIds, closing }: TransportOptions,
): Promise<Transport> {
  if (typeof url !== "string") throw new Error("MCP network server needs a URL");
  // An address that can't be parsed becomes "invalid:", whose protocol fails the next check, so it
  // gets the same error as an unsupported one.
  const { protocol, username, password } = URL.canParse(url) ? new URL(url) : new URL("invalid:");
  if (!/^https?:$/.test(protocol) || username !== "" || password !== "") {
    throw new Error("Unsupported MCP server URL");
  }
  const isLegacy = type === "sse";
  let endpoint = url;
  let session: string | undefined;
  // Starts as our own version and follows the `protocolVersion` of any result that has one, so
  // later posts send what the server settled on.
  let version = MCP_PROTOCOL_VERSION;

  const post = async (frame: JsonRecord) => {
    const answer = await exchange(endpoint, {
      method: "POST",
      headers: {
        ...headers,
        accept: "application/json, text/event-stream",
        "content-type": "application/json",
        "mcp-protocol-version": version,
        ...(session !== undefined && { "mcp-session-id": session }),
      },
      body: JSON.stringify(frame),
      signal: timeLimit(timeout, closing.signal),
    });
    // Must come before `ensureSuccess`, which would turn a lost session into an ordinary HTTP
    // error. Without a session id there is nothing to lose, so a 404 is then just a failed
    // request.
    if (session !== undefined && (await isSessionLost(answer))) {
      throw new SessionLost(`MCP server returned HTTP ${answer.status}`);
    }
    ensureSuccess(answer);
    // An answer without the header keeps the session already known.
    session = answer.headers["mcp-session-id"]?.toString() ?? session;
    // A server could answer our replies with new questions for ever.
    const isReply = frame.method === undefined;
    if (isLegacy || isReply || answer.status === 202 || answer.status === 204) {
      // Read to its end, so that the connection serves the next message.
      answer.body.resume();
      return;
    }
    await consumeBody(answer, (_, data) => {
      // A batch and a single message take the same path: `[[a, b]].flat()` gives a and b, while
      // `[a].flat()` gives just a.
      for (const message of [JSON.parse(data)].flat()) {
        version = asString(asRecord(asRecord(message)?.result)?.protocolVersion) ?? version;
        channel.receive(message);
      }
    });
    // Reached only once the whole body has been read, so every message in it has been handed over
    // before the channel is told that this post is finished.
    channel.answered(frame);
  };
  const channel = new RpcChannel(post, timeout, stringIds);
  closing.signal.addEventListener("abort", () => channel.fail(closing.signal.reason), { once: true });

  if (isLegacy) {
    // The callback returns true only for the "endpoint" event, which ends the wait in `listen`.
    // Messages keep passing through it afterwards.
    await listen(url, headers, timeout, closing, (event, data) => {
      if (event === "message") channel.receive(JSON.parse(data));
      if (event !== "endpoint") return false;
      endpoint = sameOrigin(data, url);
      return true;
    });
  }
  return {
    request: (method, params) => channel.request(method, params),
    notify: (method) => channel.notify(method),
  };
}

/** Opens the stream of answers; settles once `receive` has been told where to post. */
function listen(
  url: string,
  headers: Record<string, string>,
  timeout: number,
  closing: AbortController,
  receive: (event: string, data: string) => boolean,
): Promise<void> {
  return new Promise((ready, fail) => {
    // The limit covers only the wait for the endpoint; once that is known the timer is cleared and
    // the stream may stay open.
    const timer = setTimeout(() => closing.abort(new Error("MCP SSE endpoint timed out")), timeout);
    const follow = async () => {
      const answer = await exchange(url, {
        headers: { ...headers, accept: "text/event-stream" },
        signal: closing.signal,
      });
      ensureSuccess(answer);
      await consumeBody(answer, (event, data) => {
        if (!receive(event, data)) return;
        clearTimeout(timer);
        ready();
      });
      // The stream is meant to outlast the requests, so even an orderly end counts as a failure.
      throw new Error("MCP SSE stream closed");
    };
    // After `ready` has run, `fail` has no effect; the abort of `closing` is then what passes the
    // error on to the channel.
    follow().catch((error) => {
      clearTimeout(timer);
      closing.abort(error);
      fail(error);
    });
  });
}

/** After a restart many servers answer 400 to a session that they don't know. */
async function isSessionLost({ status, body }: HttpAnswer): Promise<boolean> {
  if (status === 404) body.destroy();
  if (status !== 400) return status === 404;
  // Reading uses up the body, which is fine: a 400 raises an error either way, and the wording
  // only decides which.
  return /session|initiali[sz]ed/i.test(await readBoundedText(body, MAX_BYTES, tooLarge));
}

function ensureSuccess({ status, body }: HttpAnswer): void {
  if (status >= 200 && status < 300) return;
  body.destroy();
  throw new Error(`MCP server returned HTTP ${status}`);
}

async function consumeBody(
  { headers, body }: HttpAnswer,
  receive: (event: string, data: string) => void,
): Promise<void> {
  // Both forms reach `receive` alike: a plain body counts as a single "message" event, and empty
  // data is skipped because it can't be parsed as JSON.
  if (headers["content-type"]?.includes("text/event-stream")) {
    for await (const { event, data } of readServerEvents(body, MAX_BYTES, tooLarge)) {
      if (data !== "") receive(event, data);
    }
    return;
  }
  const text = await readBoundedText(body, MAX_BYTES, tooLarge);
  if (text !== "") receive("message", text);
}

const tooLarge = () => new Error("MCP response exceeds the size limit");

function sameOrigin(address: string, url: string): string {
  const endpoint = new URL(address, url);
  if (endpoint.origin === new URL(url).origin) return endpoint.href;
  throw new Error("MCP SSE endpoint changed origin");
}
