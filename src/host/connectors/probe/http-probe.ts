/*
 * Talks to an MCP server over HTTP for a probe, with one POST per message. `request` checks the
 * status, remembers the session and protocol version that the server names, and lets `readAnswer`
 * find the matching answer in a JSON body or an event stream. Both values go into the headers of
 * later messages, so the initializing request has to come first. `close` ends the session if the
 * server gave one.
 */
import type { McpServerEntry } from "../../../shared/connectors/server-entry.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { asRecord, asString, type JsonRecord } from "../../../shared/text/json-values.ts";
import { readBoundedText } from "../../http/bounded-text.ts";
import { exchange, type HttpAnswer } from "../../http/http-exchange.ts";
import { readServerEvents } from "../../streams/server-events.ts";
import { readMessages } from "../protocol/messages.ts";
import { MCP_PROTOCOL_VERSION } from "../protocol/protocol-version.ts";
import type { ProbeConnection, ProbeOptions } from "./probe-client.ts";
import {
  answerTooLarge,
  asksTooMuch,
  noUrl,
  ProbeFailure,
  statusFailure,
  streamTooLarge,
} from "./probe-failure.ts";
import { answerIn, answerRequests, type RpcAnswer } from "./rpc-answer.ts";

/** Limit for one answer, and for one event of a stream. */
export const MAX_ANSWER_BYTES = 1_048_576;

export function connectByHttp(
  entry: McpServerEntry,
  options: ProbeOptions,
  signal: AbortSignal,
): ProbeConnection {
  const { url } = entry;
  if (!url) throw noUrl();
  let session: string | undefined;
  // While undefined, `remoteHeaders` sends its default version. A null would not trigger that
  // default, hence the `?? undefined` where this is set.
  let version: string | undefined;
  const post = (message: JsonRecord) =>
    exchange(url, {
      method: "POST",
      headers: {
        ...remoteHeaders(entry, options, session, version),
        "content-type": "application/json",
        accept: "application/json, text/event-stream",
      },
      body: JSON.stringify({ jsonrpc: "2.0", ...message }),
      signal,
    });
  // Sends replies to requests that the server makes within a stream. Nothing waits for them: the
  // body is dropped unread and a failed reply doesn't fail the probe.
  const answered = answerRequests((reply) => {
    post(reply).then(
      ({ body }) => body.destroy(),
      () => undefined,
    );
  });
  return {
    async request(id, method, params) {
      const answer = successful(await post({ id, method, params }));
      // The first session id stays for the whole connection, even if a later answer names another.
      session ??= answer.headers["mcp-session-id"]?.toString();
      const read = await readAnswer(answer, id, answered);
      // The server's first answer tells the version of the protocol that both use from then on.
      version ??= asString(asRecord(read.result)?.protocolVersion) ?? undefined;
      return read;
    },
    async notify(method) {
      const { body } = await post({ method });
      // A notification has no answer to read; destroying the body frees the connection.
      body.destroy();
    },
    async close() {
      // Without a session id there is nothing on the server to end.
      if (session === undefined) return;
      const headers = remoteHeaders(entry, options, session, version);
      // Servers that don't let clients end a session forget it by themselves.
      await exchange(url, { method: "DELETE", headers, signal }).then(
        ({ body }) => body.destroy(),
        () => undefined,
      );
    },
  };
}

export function successful(answer: HttpAnswer): HttpAnswer {
  if (answer.status >= 200 && answer.status < 300) return answer;
  // Has to happen before the throw, since nobody reads the body afterwards. Redirects that arrive
  // here count as failures too, as 302 lies outside 200 to 299.
  answer.body.destroy();
  throw statusFailure(answer);
}

/** The headers configured for the server, with one credential at most. */
export function remoteHeaders(
  { headers = {} }: McpServerEntry,
  { authorization }: ProbeOptions,
  session?: string,
  version = MCP_PROTOCOL_VERSION,
): Record<string, string> {
  const isAuthorization = ([name]: [string, string]) => name.toLowerCase() === "authorization";
  const own = Object.entries(headers);
  // The credential from the options wins over a configured one. Names are compared without regard
  // to case, so with `Authorization: A` and `authorization: B` configured, A is sent and B is
  // dropped.
  const credential = authorization ?? own.find(isAuthorization)?.[1];
  return {
    ...Object.fromEntries(own.filter((header) => !isAuthorization(header))),
    ...(credential !== undefined && { authorization: credential }),
    "mcp-protocol-version": version,
    ...(session !== undefined && { "mcp-session-id": session }),
  };
}

async function readAnswer(
  { headers, body }: HttpAnswer,
  id: number,
  answered: ReturnType<typeof answerRequests>,
): Promise<RpcAnswer> {
  // Uses `includes` because the type may carry parameters, as in `text/event-stream;
  // charset=utf-8`.
  if (headers["content-type"]?.includes("text/event-stream")) {
    for await (const { event, data } of readServerEvents(body, MAX_ANSWER_BYTES, streamTooLarge)) {
      if (event !== "message") continue;
      const messages = readMessages(data);
      // Comes before the search for the answer, since a server may hold its answer back until its
      // own request has been replied to.
      if (!answered(messages)) throw asksTooMuch();
      const answer = answerIn(messages, id);
      // Leaves the stream at the first match, without waiting for the server to close it.
      if (answer) return answer;
    }
    throw new ProbeFailure(
      t("O servidor encerrou o fluxo sem responder.", "The server closed the stream without answering."),
    );
  }
  const text = await readBoundedText(body, MAX_ANSWER_BYTES, answerTooLarge);
  // Messages with another id don't count, so a well-formed body without this id is reported as
  // invalid too.
  const answer = answerIn(readMessages(text), id);
  if (answer) return answer;
  throw new ProbeFailure(t("Resposta inválida do servidor.", "Invalid response from the server."));
}
