/*
 * Talks to a server whose messages arrive on one long-lived event stream, while each request goes
 * out as its own post. Listening starts at once; the stream's first endpoint event names the
 * address for posts, and each post waits for the promise that holds it. PendingAnswers hands
 * incoming messages to the requests by id. When the stream fails or ends, that promise and the
 * waiting requests are rejected together.
 */
import type { McpServerEntry } from "../../../shared/connectors/server-entry.ts";
import { t } from "../../../shared/language/ui-language.ts";
import type { JsonRecord } from "../../../shared/text/json-values.ts";
import { exchange } from "../../http/http-exchange.ts";
import { readServerEvents } from "../../streams/server-events.ts";
import { MAX_ANSWER_BYTES, remoteHeaders, successful } from "./http-probe.ts";
import type { ProbeConnection, ProbeOptions } from "./probe-client.ts";
import { noUrl, ProbeFailure, streamTooLarge } from "./probe-failure.ts";
import { PendingAnswers } from "./rpc-answer.ts";

/** The older protocol: requests are posted, and all answers come over one stream that stays open. */
export function connectByEvents(
  entry: McpServerEntry,
  options: ProbeOptions,
  signal: AbortSignal,
): ProbeConnection {
  const { url } = entry;
  if (!url) throw noUrl();
  // If the reply is lost, the server's answer does not come, and that is reported.
  const answers = new PendingAnswers((reply) => post(reply).catch(() => undefined));
  // Closing ends the stream alone; posts listen to the probe's signal.
  const closing = new AbortController();
  const streamSignal = AbortSignal.any([signal, closing.signal]);
  const endpoint = new Promise<string>((resolve, reject) => {
    const listen = async () => {
      const headers = { ...remoteHeaders(entry, options), accept: "text/event-stream" };
      const { body } = successful(await exchange(url, { headers, signal: streamSignal }));
      let known = false;
      for await (const { event, data } of readServerEvents(body, MAX_ANSWER_BYTES, streamTooLarge)) {
        if (event === "message") answers.receive(data);
        // Later endpoint events are skipped unread, so the address can't change midway.
        if (event !== "endpoint" || known) continue;
        resolve(messageEndpoint(data, url));
        known = true;
      }
      // Even an orderly end is a failure, since no further answer can arrive.
      throw new Error(t("O servidor encerrou o fluxo de eventos.", "The server closed the event stream."));
    };
    listen().catch((error) => {
      reject(error);
      answers.fail(error);
    });
  });
  const post = async (message: JsonRecord) => {
    const { body } = successful(
      await exchange(await endpoint, {
        method: "POST",
        headers: { ...remoteHeaders(entry, options), "content-type": "application/json" },
        body: JSON.stringify({ jsonrpc: "2.0", ...message }),
        signal,
      }),
    );
    // The real answer comes over the stream, so this body is dropped unread.
    body.destroy();
  };
  return {
    async request(id, method, params) {
      // Registered before the post, because the stream may deliver the answer before the post
      // itself is answered.
      const answer = answers.wait(id);
      // A refused post fails the request at once instead of leaving it to the time limit.
      const [received] = await Promise.all([answer, post({ id, method, params })]);
      return received;
    },
    notify: (method) => post({ method }),
    close: () => closing.abort(),
  };
}

function messageEndpoint(data: string, url: string): string {
  if (!URL.canParse(data, url)) throw new ProbeFailure(t("Endpoint SSE inválido.", "Invalid SSE endpoint."));
  const endpoint = new URL(data, url);
  // Posts carry the entry's headers, which may hold a credential, so scheme, host and port must
  // match those of the stream.
  if (endpoint.origin === new URL(url).origin) return endpoint.href;
  throw new ProbeFailure(
    t("O endpoint SSE aponta para outra origem.", "The SSE endpoint points at another origin."),
  );
}
