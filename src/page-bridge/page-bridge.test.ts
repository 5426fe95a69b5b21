/*
 * Tests the page bridge against a port made of plain functions, without a host. `open` records
 * what the bridge sends and keeps its listeners by channel, so that `say` can play the host's part
 * and deliver a message synchronously. The tests cover replies to requests, the rebuilding of the
 * session list and the acknowledgement of pushes.
 */
import { expect, test, vi } from "vitest";
import { type BridgePort, createPageBridge } from "./page-bridge.ts";

function open(answer: (request: { id: number; method: string }) => unknown) {
  const listeners = new Map<string, (value: unknown) => void>();
  const sent: [string, unknown][] = [];
  const port: BridgePort = {
    request: async (_, value) => answer(value as { id: number; method: string }),
    send: (channel, value) => sent.push([channel, value]),
    ask: () => ({ version: "1" }),
    listen: (channel, listener) => {
      listeners.set(channel, listener);
      return () => listeners.delete(channel);
    },
    filePath: () => Promise.reject(new Error("no such file")),
    takeBytes: () => undefined,
  };
  return {
    bridge: createPageBridge(port),
    sent,
    // A channel without a listener is silently skipped.
    say: (channel: string, value: unknown) => listeners.get(channel)?.(value),
  };
}

test("answers, refusals and nonsense", async () => {
  const { bridge } = open(({ id, method }) => {
    if (method === "good") return { id, ok: true, result: id };
    if (method === "refused") return { id, ok: false, error: "No." };
    if (method === "mute") return { id, ok: false };
    // The id belongs to no open request, so the bridge must refuse the reply although `ok` is
    // true.
    return { id: id + 1, ok: true };
  });
  // Both channels draw from one counter, hence 1 and then 2.
  expect(await Promise.all([bridge.request("good"), bridge.app("good")])).toEqual([1, 2]);
  await expect(bridge.request("refused")).rejects.toThrow("No.");
  await expect(bridge.request("mute")).rejects.toThrow("Request failed.");
  await expect(bridge.request("other")).rejects.toThrow("Invalid response from the main process.");
  // The port rejects here, and the bridge turns that into an empty path.
  expect(await bridge.filePath({})).toBe("");
});

test("of a long list of sessions only what changed arrives, and the page gets the whole list", () => {
  const { bridge, say } = open(() => null);
  const lists: unknown[] = [];
  bridge.onPush((push) => push.kind === "sessions-changed" && lists.push(push.sessions.map(({ id }) => id)));
  const told = (sessions: object[], change?: object) =>
    say("vorq:push", { deliveryId: 1, push: { kind: "sessions-changed", sessions }, change });
  told([{ id: "a" }, { id: "b" }]);
  // From a, b the change removes a and places c at index 0, which gives c, b. The empty `sessions`
  // beside it must be ignored.
  told([], { placed: [[0, { id: "c" }]], gone: ["a"] });
  // Without a change the list sent replaces the old one entirely.
  told([{ id: "d" }]);
  expect(lists).toEqual([["a", "b"], ["c", "b"], ["d"]]);
});

test("a push reaches every subscriber and is acknowledged even when one fails", () => {
  const { bridge, sent, say } = open(() => null);
  expect(sent).toEqual([["vorq:push:ready", undefined]]);
  const quiet = vi.spyOn(console, "error").mockImplementation(() => {});
  const received: unknown[] = [];
  bridge.onPush(() => {
    throw new Error("fault");
  });
  const stop = bridge.onPush((push) => received.push(push));
  say("vorq:push", { deliveryId: 7, push: { kind: "sessions-changed", sessions: [] } });
  stop();
  say("vorq:push", { deliveryId: 8, push: { kind: "sessions-changed", sessions: [] } });
  quiet.mockRestore();
  // Only delivery 7 arrives, since the subscriber has left before delivery 8; both are
  // acknowledged all the same.
  expect(received).toHaveLength(1);
  expect(sent.slice(1)).toEqual([
    ["vorq:push:ack", 7],
    ["vorq:push:ack", 8],
  ]);
});
