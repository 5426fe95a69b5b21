/*
 * Drives the transport through a fake client made of in-memory streams, so that a test decides
 * which bytes arrive, when they arrive and when the client closes. Requests are read back from its
 * stdin, and answers are written to its stdout as lines of JSON that carry the request's id. A new
 * client and transport are made before each test. The cases cover matching of answers, time
 * limits, cancellation, delivery of events, and the reasons given when a connection ends.
 */
import { EventEmitter } from "node:events";
import { PassThrough } from "node:stream";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { REMOTE_MAX_FRAME_BYTES } from "../../../shared/sessions/remote-target.ts";
import type { ClientProcess } from "./client-process.ts";
import { createRemoteTransport, type RemoteTransport } from "./transport.ts";

/**
 * Stays "running" with a null exit code; a test has to emit "close" itself to end it.
 */
class FakeClient extends EventEmitter {
  readonly [stream: string]: unknown;
  readonly stdin = new PassThrough();
  readonly stdout = new PassThrough();
  readonly stderr = new PassThrough();
  readonly exitCode = null;
  readonly signalCode = null;
  readonly kill = vi.fn();

  /**
   * Reading empties the stream: each use gives just the frames sent since the last one, so a test
   * that needs them twice has to keep them.
   */
  get sent(): { id: string; method: string; params?: { id?: string } }[] {
    // Since version 26, Node.js answers one write at a time.
    let text = "";
    for (let part = this.stdin.read(); part !== null; part = this.stdin.read()) text += part;
    return text.split("\n").flatMap((line) => (line ? JSON.parse(line) : []));
  }

  /**
   * Writes the lines as one piece, then waits one turn of the event loop so that the transport can
   * read them before the test goes on.
   */
  async says(...lines: (string | object)[]): Promise<void> {
    const texts = lines.map((line) => (typeof line === "string" ? line : JSON.stringify(line)));
    this.stdout.write(`${texts.join("\n")}\n`);
    await new Promise(setImmediate);
  }
}

let client: FakeClient;
let transport: RemoteTransport;
beforeEach(() => {
  client = new FakeClient();
  transport = createRemoteTransport(client as unknown as ClientProcess);
});

// The second request is answered first, with an empty line between the answers. Sent byte by byte,
// the two bytes of "ã" arrive apart, which breaks a reader that decodes each piece by itself.
test("answers find their requests, in any order and in any pieces", async () => {
  const [one, other] = [transport.request("one"), transport.request("other", { a: "é" })];
  const [first, second] = client.sent;
  const lines = Buffer.from(
    `${JSON.stringify({ id: second?.id, ok: true, result: "ã" })}\n\n${JSON.stringify({ id: first?.id, ok: false, error: "no", isAtWork: true })}\n`,
  );
  for (const byte of lines) client.stdout.write(Buffer.from([byte]));
  expect(await other).toBe("ã");
  await expect(one).rejects.toMatchObject({ name: "RemoteRpcError", message: "no", isAtWork: true });
});

test("what is given up is cancelled there, and its late answer hurts nobody", async () => {
  transport = createRemoteTransport(client as unknown as ClientProcess, 50);
  const controller = new AbortController();
  const [slow, unwanted] = [transport.request("slow"), transport.request("unwanted", {}, controller.signal)];
  // Taken before the abort, or the cancel frames would be mixed in with the requests.
  const requests = client.sent;
  controller.abort();
  await expect(unwanted).rejects.toMatchObject({ name: "AbortError", message: "Remote operation cancelled" });
  await expect(slow).rejects.toThrow("Remote request timed out: slow");
  const cancelled = client.sent.map(({ method, params }) => [method, params?.id]);
  // The abort comes at once and the time limit of 50 ms later, so the second request is cancelled
  // first.
  expect(cancelled).toEqual([requests[1]?.id, requests[0]?.id].map((id) => ["$/cancel", id]));
  // An answer to a request that was given up must neither throw nor end the connection, as the
  // next request shows.
  await client.says({ id: requests[0]?.id, ok: true });
  const next = transport.request("next");
  await client.says({ id: client.sent[0]?.id, ok: true, result: 1 });
  expect(await next).toBe(1);
});

// The limit depends on the method inside the params, since the outer one is the same for the three
// rows. Each answer comes exactly at the time given, so the limit has to lie beyond it.
test.each([
  ["app/git/commit", 3_600_000],
  ["app/git/push", 3_600_000],
  ["app/git/inspect", 120_000],
])("%s may take as long as on this machine", async (method, ms) => {
  // Fakes setTimeout alone: the fake client waits with setImmediate, which would never come if it
  // were faked too.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const long = transport.request("workspace/request", { method });
  vi.advanceTimersByTime(ms);
  await client.says({ id: client.sent[0]?.id, ok: true, result: "done" });
  expect(await long).toBe("done");
});

test("a host that doesn't even greet is given up after a minute", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const greeting = transport.request("remote/hello");
  vi.advanceTimersByTime(60_000);
  await expect(greeting).rejects.toThrow("timed out");
});

// The broken pipe is noticed before the client closes. The request must wait for the close,
// because the exit code and the text of stderr say more than "write EPIPE".
test("a request over a broken connection hears why it broke", async () => {
  const request = transport.request("one");
  client.stderr.write("Connection reset by peer\n");
  client.stdin.emit("error", new Error("write EPIPE"));
  await new Promise(setImmediate);
  client.emit("close", 255);
  await expect(request).rejects.toThrow("Remote connection closed (255): Connection reset by peer");
});

// The first listener throws at both events, yet the log gets one line and the second listener
// misses nothing.
test("every listener hears an event, whatever the others make of it, and the log tells of that once", async () => {
  const complain = vi.spyOn(console, "error").mockImplementation(() => {});
  const heard = vi.fn();
  transport.subscribe(() => {
    throw new Error("mine");
  });
  transport.subscribe(heard);
  const event = { type: "sessions" };
  await client.says({ event }, { event });
  expect(heard.mock.calls).toEqual([[event], [event]]);
  expect(complain).toHaveBeenCalledTimes(1);
});

// The listener's promises stay open, so 32 events are handed out and reading pauses. Resolving
// those 32 makes room for the other 18, which stay below the mark.
test("a host that talks without pause waits until its events are taken", async () => {
  const taken: (() => void)[] = [];
  transport.subscribe(() => new Promise<void>((take) => taken.push(take)));
  const events = Array.from({ length: 50 }, () => ({ event: { type: "sessions" } }));
  await client.says(...events);
  expect(client.stdout.isPaused()).toBe(true);
  expect(taken).toHaveLength(32);
  for (const take of taken) take();
  await vi.waitUntil(() => taken.length === 50);
});

test("others have their turn between the events of a host, which all come before its end", async () => {
  // Blocks for 2 ms per event, about 400 ms in all. Handled in one go, that would leave the 1 ms
  // interval below no turn until the end.
  const heard = vi.fn(() => {
    const end = performance.now() + 2;
    while (performance.now() < end);
  });
  transport.subscribe(heard);
  const event = '{"event":{"type":"sessions"}}\n';
  // The close follows right after the last byte is read, when events may still be waiting;
  // "closed" must not resolve before these are heard.
  client.stdout.end(event.repeat(200)).on("end", () => client.emit("close", 0));
  let turns = 0;
  const others = setInterval(() => turns++, 1);
  await transport.closed;
  clearInterval(others);
  expect(heard).toHaveBeenCalledTimes(200);
  expect(turns).toBeGreaterThan(3);
});

// Each row is a line that can't be trusted to be followed by sound ones, so the whole connection
// ends, not one request.
test.each<[string, string | object]>([
  ["Invalid JSON from remote runtime", "{"],
  ["Invalid remote runtime frame", "null"],
  ["Invalid remote runtime response", "[]"],
  ["Invalid remote runtime response", { id: "x" }],
  ["Invalid remote runtime event", { event: { type: "agent", key: "k", event: { type: "done" } } }],
  [
    "Invalid remote runtime event",
    { event: { type: "session", key: "k".repeat(600), event: { type: "done" } } },
  ],
  ["Remote response exceeded the frame limit", "x".repeat(REMOTE_MAX_FRAME_BYTES + 1)],
])("%s ends the connection", async (reason, line) => {
  const waiting = transport.request("waiting");
  // The rejection may come while the lines are still being written; without a handler by then, it
  // would count as unhandled.
  waiting.catch(() => undefined);
  // "Welcome!" isn't JSON either but is let pass, as it stands before the first frame. After the
  // event, the same kind of noise is an error.
  await client.says("Welcome!", '{"event":{"type":"sessions"}}', line);
  await expect(waiting).rejects.toThrow(reason);
  await transport.closed;
  await expect(transport.request("later")).rejects.toThrow(reason);
});

// Here the request is made after the end, and still hears the reason kept from stderr.
test("a client that ends tells why", async () => {
  client.stderr.write("Host key verification failed.\n");
  // Lets the text of stderr be read before the close asks for it.
  await new Promise(setImmediate);
  client.emit("close", 255);
  await expect(transport.request("later")).rejects.toThrow(
    "Remote connection closed (255): Host key verification failed.",
  );
});
