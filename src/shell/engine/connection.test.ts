/*
 * Feeds hand-written protocol messages through a stream into a `Connection` and checks that
 * reading goes on after each difficult one. Bodies of 2 million bytes stay below the limit of 16
 * MiB and arrive whole, while those of 40 million lose their middle. The outcome shows in the
 * titles, the paused requests and the two answers.
 */
import { PassThrough } from "node:stream";
import { expect, it, vi } from "vitest";
import { Connection } from "./connection.ts";

it("reads on after messages of any length, and after what a listener can't take", async () => {
  const fromBrowser = new PassThrough();
  const connection = new Connection(new PassThrough(), fromBrowser);
  const page = connection.session("one");
  const failed = vi.spyOn(console, "error").mockImplementation(() => {});
  const titles: string[] = [];
  page.on("Page.windowOpen", ({ windowName }) => {
    titles.push(windowName.slice(0, 9));
    if (windowName === "bad") throw new Error("bad");
  });
  const million = Buffer.alloc(1_000_000, "x");
  const send = async (begin: string, millions: number, end: string) => {
    fromBrowser.write(begin);
    for (let sent = 0; sent < millions; sent++) fromBrowser.write(million);
    fromBrowser.write(`${end}\0`);
    await new Promise(setImmediate);
  };
  const open = (name: string, millions = 0) =>
    send(`{"method":"Page.windowOpen","params":{"windowName":"${name}`, millions, '"},"sessionId":"one"}');
  const asked: unknown[] = [];
  page.on("Fetch.requestPaused", ({ request, frameId }) => asked.push([request.url, frameId]));
  // These are the connection's first calls, so they get the ids 1 and 2 that the answers below
  // carry.
  const answers = [page.sendAny("Page.captureScreenshot"), page.sendAny("Page.captureScreenshot")];
  // Handles the rejection of the first call before it happens, so it never counts as unhandled.
  const outcomes = Promise.allSettled(answers);

  await open("endless", 40);
  await open("long", 2);
  await open("bad");
  await send("no JSON", 0, "");
  // Too long to parse, but the id still stands in the kept beginning, so call 1 is rejected rather
  // than left waiting.
  await send('{"id":1,"result":"', 40, '","sessionId":"one"}');
  await send('{"id":2,"result":"', 2, '","sessionId":"one"}');
  // What a form sends stands in the middle of the question whether it may.
  for (const millions of [2, 40]) {
    await send(
      `{"method":"Fetch.requestPaused","params":{"request":{"url":"/${millions}","postData":"`,
      millions,
      '","hasPostData":true,"initialPriority":"High"},"frameId":"f"},"sessionId":"one"}',
    );
  }
  expect(asked).toEqual([
    ["/2", "f"],
    ["/40", "f"],
  ]);
  await open("last");
  // "endless" is missing because its event was dropped, and "bad" was noted before its listener
  // threw.
  expect(titles).toEqual(["longxxxxx", "bad", "last"]);
  expect((await outcomes).map(({ status }) => status)).toEqual(["rejected", "fulfilled"]);
  // One error comes from the listener that threw, the other from parsing "no JSON".
  expect(failed).toHaveBeenCalledTimes(2);
  failed.mockRestore();
});
