/*
 * Drives the request handlers of McpAppViews against a stub agent that numbers its views and keeps
 * the open ones in a set. The tests compare that set with what a page may still use after
 * disposing, cancelling or leaving. Pages are plain empty objects, told apart by identity alone.
 * The stub's state is renewed before each test, and a test can replace finishRead to hold a read
 * halfway.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { JsonRecord } from "../../shared/text/json-values.ts";
import type { RunnerRouter } from "../runners/runner-router.ts";
import { McpAppViews } from "./mcp-app-views.ts";

const FOREIGN = "MCP App view does not belong to this sender.";
const app = { sessionId: "s", instanceId: "i" };

let open: Set<string>;
let made: number;
let finishRead: Promise<void>;
const callMcpAppTool = vi.fn();
beforeEach(() => {
  open = new Set();
  made = 0;
  finishRead = Promise.resolve();
});

const agent = {
  async readMcpApp() {
    const viewId = `v${++made}`;
    // The view counts as open before the wait, so a read that is held up already has something to
    // be closed.
    open.add(viewId);
    await finishRead;
    return { viewId };
  },
  disposeMcpApp: (_session: string, _instance: string, viewId: string) => void open.delete(viewId),
  callMcpAppTool,
} as unknown as RunnerRouter;

function start() {
  const views = new McpAppViews(agent);
  const { requests } = views;
  // Some handlers throw at once instead of returning a promise; the async wrapper turns both into
  // a rejection.
  const ask = async (page: object, request: keyof typeof requests, params: JsonRecord = {}) =>
    (await requests[request]({ ...app, ...params }, page)) as { viewId: string };
  return { views, ask };
}

test("a view answers the page that opened it and no other", async () => {
  const { ask } = start();
  const [one, other] = [{}, {}];
  const { viewId } = await ask(one, "mcpApp/read");
  await ask(other, "mcpApp/read");
  callMcpAppTool.mockResolvedValue({ content: [] });
  const call = { viewId, callId: "c", name: "tool", arguments: {} };
  await expect(ask(other, "mcpApp/callTool", call)).rejects.toThrow(FOREIGN);
  await expect(ask(one, "mcpApp/callTool", { ...call, instanceId: "j" })).rejects.toThrow(FOREIGN);
  await expect(ask(one, "mcpApp/callTool", { ...call, arguments: [] })).rejects.toThrow("tool arguments");
  expect(await ask(one, "mcpApp/callTool", call)).toEqual({ content: [] });
  expect(await ask(one, "mcpApp/dispose", { viewId })).toEqual({});
  await expect(ask(one, "mcpApp/dispose", { viewId })).rejects.toThrow(FOREIGN);
  // Only the view of the other page is left: the refused calls have not touched it.
  expect([...open]).toEqual(["v2"]);
});

test("a call can be cancelled, and is pending only once", async () => {
  const { views, ask } = start();
  const page = {};
  const { viewId } = await ask(page, "mcpApp/read");
  // values[5] is the abort signal, the sixth argument of callMcpAppTool. The promise settles by no
  // other means, so the call stays pending until it is aborted.
  callMcpAppTool.mockImplementation(
    (...values) =>
      new Promise((_, fail) => values[5].addEventListener("abort", () => fail(new Error("aborted")))),
  );
  const call = { viewId, callId: "c", name: "tool", arguments: {} };
  // The second round reuses the same callId, which works because a settled call frees its key. Its
  // end also closes the view.
  for (const end of [() => ask(page, "mcpApp/cancelTool", call), () => views.dispose()]) {
    const pending = ask(page, "mcpApp/callTool", call);
    await expect(ask(page, "mcpApp/callTool", call)).rejects.toThrow("already pending");
    // The expectation is attached before the call is ended, so the rejection already has a handler
    // when it comes.
    const ended = expect(pending).rejects.toThrow("aborted");
    await end();
    await ended;
  }
  expect(open.size).toBe(0);
});

test("a page that leaves takes its views along, those still being opened too", async () => {
  const { views, ask } = start();
  const page = {};
  await ask(page, "mcpApp/read");
  let finish = () => {};
  finishRead = new Promise((done) => {
    finish = done;
  });
  const late = ask(page, "mcpApp/read");
  // The late read has noted generation 0 and is waiting; leaving raises it to 1, so the view is
  // closed on arrival.
  views.leave(page);
  finish();
  await expect(late).rejects.toThrow("MCP App sender was closed.");
  expect(open.size).toBe(0);

  // The same page object may read again, since these reads note the new generation. The 129th view
  // is opened, then closed and refused, so 128 remain until one is disposed.
  const reloaded = await Promise.all(Array.from({ length: 128 }, () => ask(page, "mcpApp/read")));
  await expect(ask(page, "mcpApp/read")).rejects.toThrow("Too many MCP App views");
  expect(open.size).toBe(128);
  await ask(page, "mcpApp/dispose", { viewId: reloaded[0]?.viewId });
  await ask(page, "mcpApp/read");
});
