import { expect, test, vi } from "vitest";
import { appDialogue } from "./app-dialogue.ts";

test("a view gets its tool's result once, however often it says that it has begun", () => {
  const send = vi.fn();
  const view = { viewId: "v", html: "", csp: {}, input: {}, result: { content: [] } };
  const receive = appDialogue({ ...view, sandboxUrl: "", sandboxOrigin: "" }, { send } as never);
  for (let times = 0; times < 3; times++) {
    receive({ jsonrpc: "2.0", method: "ui/notifications/initialized", params: {} });
  }
  expect(send.mock.calls.map(([{ method }]) => method)).toEqual([
    "ui/notifications/tool-input",
    "ui/notifications/tool-result",
  ]);
});
