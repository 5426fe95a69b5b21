/*
 * Tests how long `postForEvents` waits for a server, and what it takes for an event. Waits of an
 * hour are tested by speeding up either the timeout of requests or the clock, and late name
 * lookups by a slowed `dns.lookup`. The servers are real ones on the local machine, so the
 * requests go through Node's own HTTP client.
 */
import dns from "node:dns";
import { once } from "node:events";
import { ClientRequest, createServer, globalAgent } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { type StrictAnswer, startStrictModel } from "../strict-model.fixture.ts";
import { DONE, postForEvents } from "./event-stream.ts";

/**
 * Taken before a test replaces it; the replacement would otherwise call itself without end.
 */
const { setTimeout: limit } = ClientRequest.prototype;
afterEach(() => void vi.restoreAllMocks());

/**
 * Reads the stream to its end and drops the events, so it settles only when the request has ended
 * or failed.
 */
async function ask(baseUrl: string): Promise<void> {
  const body = { messages: [{ role: "system" }, { role: "user", content: "Hello" }] };
  const events = postForEvents(`${baseUrl}/chat/completions`, {}, body, new AbortController().signal);
  for await (const _event of events);
}

test.each<[string, StrictAnswer]>([
  ["at once", { ends: "never" }],
  ["in the middle of its answer", { text: "I begin", ends: "never" }],
])("a server that falls silent %s is asked again, not waited for without end", async (_, answer) => {
  // An hour passes in a tenth of a second.
  vi.spyOn(ClientRequest.prototype, "setTimeout").mockImplementation(function (this: ClientRequest, ms, act) {
    // The request is `this`, which is why the replacement is a `function` and no arrow. A limit of
    // 3,600,000 ms becomes 100 ms.
    return limit.call(this, ms / 36_000, act);
  });
  const model = await startStrictModel(() => answer);
  onTestFinished(() => model.close());
  await expect(ask(model.baseUrl)).rejects.toMatchObject({ passes: {} });
});

test("a server that only keeps the connection alive is not waited for without end", async () => {
  const { now } = performance;
  // Here the clock runs faster, not the timeout: 100 ms count as an hour.
  vi.spyOn(performance, "now").mockImplementation(() => 36_000 * now.call(performance));
  const server = createServer((_, response) => {
    response.writeHead(200, { "content-type": "text/event-stream" });
    // A line that begins with a colon is a comment in an event stream. The connection is never
    // idle for long, yet no event arrives, so a limit on idle sockets alone wouldn't end the wait.
    const alive = setInterval(() => response.write(": processing\n\n"), 10);
    response.on("close", () => clearInterval(alive));
  });
  onTestFinished(() => void server.close());
  await once(server.listen(0, "127.0.0.1"), "listening");
  const asked = ask(`http://127.0.0.1:${(server.address() as AddressInfo).port}`);
  await expect(asked).rejects.toMatchObject({ passes: {} });
});

test("a server whose address is found late is waited for", async () => {
  const { lookup } = dns;
  const late = (...question: Parameters<typeof lookup>) => setTimeout(() => lookup(...question), 200);
  vi.spyOn(dns, "lookup").mockImplementation(late as never);
  // Five seconds otherwise.
  const agent = globalAgent as unknown as { options: object };
  // The lookup takes 200 ms, four times this limit, so the limit passes while there is still no
  // connection.
  const options = { ...agent.options, timeout: 50 };
  vi.spyOn(agent, "options", "get").mockReturnValue(options);
  const model = await startStrictModel(() => ({ text: "Hello." }));
  onTestFinished(() => model.close());
  // An address in numbers needs no lookup, so the slowed one would not be used.
  await ask(model.baseUrl.replace("127.0.0.1", "localhost"));
  expect(model.requests).toHaveLength(1);
});

test("empty events between the others, and a mark before the first, are no part of an answer", async () => {
  const server = createServer((_, response) => {
    response.writeHead(200, { "content-type": "text/event-stream" });
    // Holds a byte order mark, an event without data, and a space after the end mark.
    response.end('\uFEFFdata: {"n":1}\n\ndata:\n\ndata: {"n":2}\n\ndata: [DONE] \n\n');
  });
  onTestFinished(() => void server.close());
  await once(server.listen(0, "127.0.0.1"), "listening");
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const events = [];
  for await (const event of postForEvents(url, {}, {}, new AbortController().signal)) events.push(event);
  expect(events).toEqual([{ n: 1 }, { n: 2 }, DONE]);
});
