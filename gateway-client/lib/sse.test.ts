import { expect, test } from "vitest";
import { EventStream, type RawEvent } from "./sse.ts";

function body(...chunks: (string | Uint8Array)[]): ReadableStream<Uint8Array> {
  const encoder = new TextEncoder();
  return new ReadableStream({
    start(controller) {
      for (const chunk of chunks)
        controller.enqueue(typeof chunk === "string" ? encoder.encode(chunk) : chunk);
      controller.close();
    },
  });
}

async function read(stream: ReadableStream<Uint8Array>): Promise<RawEvent[]> {
  const events: RawEvent[] = [];
  for await (const event of new EventStream(stream, (one) => one)) events.push(event);
  return events;
}

const smile = new TextEncoder().encode("data: 🙂\n\n");

test.each<[name: string, chunks: (string | Uint8Array)[], events: RawEvent[]]>([
  [
    "all fields",
    ["event: a\nid: 7\nretry: 250\ndata: x\n\n"],
    [{ event: "a", id: "7", retry: 250, data: "x" }],
  ],
  ["data in several lines", ["data: a\ndata\ndata:  b\n\n"], [{ data: "a\n\n b" }]],
  ["comments and unknown fields", [": hello\n\nfoo: 1\n\ndata: x\n\n"], [{ data: "x" }]],
  ["no data", ["event: done\n\n"], [{ event: "done" }]],
  ["an event that is cut off", ["data: a\n\ndata: b\n"], [{ data: "a" }]],
  [
    "line ends of every kind",
    ["data: a\r\n\r\ndata: b\r\rdata: c\n\n"],
    [{ data: "a" }, { data: "b" }, { data: "c" }],
  ],
  [
    "a line end between two chunks",
    ["data: a\r", "\n\r", "\ndata: b\r\n\r\n"],
    [{ data: "a" }, { data: "b" }],
  ],
  ["a character between two chunks", [smile.slice(0, 8), smile.slice(8)], [{ data: "🙂" }]],
  ["nothing", [], []],
])("events: %s", async (_, chunks, events) => expect(await read(body(...chunks))).toEqual(events));

test("a long line in many chunks costs no more than its length", async () => {
  const [event] = await read(body("data: ", ...Array<string>(10_000).fill("x".repeat(1000)), "\n\n"));
  expect(event?.data).toHaveLength(10_000_000);
});

test("whoever stops reading ends the exchange", async () => {
  let ended = false;
  const endless = new ReadableStream<Uint8Array>({
    pull: (controller) => controller.enqueue(new TextEncoder().encode("data: x\n\n")),
    cancel() {
      ended = true;
    },
  });
  for await (const _ of new EventStream(endless, (event) => event)) break;
  expect(ended).toBe(true);
});

test("events can be cancelled while somebody waits for the next one", async () => {
  const silent = new EventStream(new ReadableStream(), (event) => event);
  const waiting = silent[Symbol.asyncIterator]().next();
  await silent.cancel();
  expect(await waiting).toEqual({ done: true, value: undefined });
});
