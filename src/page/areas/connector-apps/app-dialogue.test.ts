/*
 * Plays a view's messages to the page's side of the dialogue and counts the tool results sent
 * back.
 */
import { expect, test, vi } from "vitest";
import { appDialogue } from "./app-dialogue.ts";

// Five messages give two results: each proxy-ready resets the flag, so the first initialized after
// it sends, and the repeat is ignored.
test("each time that a view is loaded it gets its tool's result once, however often it says that it has begun", () => {
  const send = vi.fn();
  const view = { viewId: "v", html: "", csp: {}, input: {}, result: { content: [] } };
  const receive = appDialogue({ ...view, sandboxUrl: "", sandboxOrigin: "" }, { send } as never);
  const [loaded, begun] = ["ui/notifications/sandbox-proxy-ready", "ui/notifications/initialized"];
  for (const method of [loaded, begun, begun, loaded, begun]) receive({ jsonrpc: "2.0", method, params: {} });
  const results = send.mock.calls.filter(([{ method }]) => method === "ui/notifications/tool-result");
  expect(results).toHaveLength(2);
});
