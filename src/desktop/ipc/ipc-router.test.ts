/*
 * Sends messages through a fake shell to a real router and looks at the replies, at the calls that
 * reach the host and at the pushes a page gets. `startRouter` wires these together with one open
 * window, and its `open` adds more. Page events such as navigation or a crash are set off by hand,
 * to show when the router gives up on a page.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { BridgePush } from "../../shared/protocol/bridge-push.ts";
import {
  APP_CHANNEL,
  type IpcReply,
  PUSH_ACK_CHANNEL,
  PUSH_CHANNEL,
  PUSH_READY_CHANNEL,
  REQUEST_CHANNEL,
} from "../../shared/protocol/ipc-protocol.ts";
import { createFakeShell } from "../../shell/fake-shell.ts";
import { createIpcRouter, type IpcServices } from "./ipc-router.ts";

function startRouter(takesPushes = (_page: object) => true) {
  const shell = createFakeShell();
  const open = () => shell.openWindow({ url: "", bridge: "", bounds: { width: 1, height: 1 } });
  const { page } = open();
  // Echoes the method, so a reply proves by its content which request reached the host.
  const handle = vi.fn(async (method: string, _params: unknown): Promise<unknown> => ({ method }));
  const host = { handle, leave: vi.fn() };
  const bootstrap = vi.fn() as IpcServices["bootstrap"];
  const router = createIpcRouter({ shell, host, takesPushes, bootstrap });
  onTestFinished(() => router.dispose());
  let id = 0;
  // Ids count up from 1 for each router, which is why the replies below carry 1 and then 2.
  const ask = async (method: string, params?: unknown, mainFrame?: boolean) =>
    (await page.request(REQUEST_CHANNEL, { id: ++id, method, params }, mainFrame)) as IpcReply;
  return { open, page, host, router, ask };
}

// The last column is the id in the reply: any number comes back as it was, even the unusable 1.5,
// while a text or an absent id becomes -1. The row with `constructor` makes sure that a name
// inherited by every object doesn't pass for a method.
test.each([
  [REQUEST_CHANNEL, { id: 3, method: "app/settings/save" }, 3],
  [APP_CHANNEL, { id: 1.5, method: "app/settings/get" }, 1.5],
  [APP_CHANNEL, { id: 1, method: "constructor" }, 1],
  [REQUEST_CHANNEL, { id: "1", method: "git/info" }, -1],
  [REQUEST_CHANNEL, null, -1],
])("on %s %j is no request", async (channel, request, id) => {
  const { page } = startRouter();
  expect(await page.request(channel, request)).toEqual({ id, ok: false, error: "Invalid request." });
});

test("a request reaches the host with its page, and a failure comes back in words", async () => {
  const { ask, page, host } = startRouter();
  expect(await ask("git/info", { cwd: "/shop" })).toEqual({
    id: 1,
    ok: true,
    result: { method: "git/info" },
  });
  // The third argument is the page itself, by which the host can tell callers apart.
  expect(host.handle).toHaveBeenCalledWith("git/info", { cwd: "/shop" }, page);
  host.handle.mockRejectedValue(new Error("no repository"));
  expect(await ask("git/info")).toEqual({ id: 2, ok: false, error: "no repository" });
  // As a remote host may say it.
  host.handle.mockRejectedValue(new Error("กขค".repeat(1_000_000)));
  // The message has 3 × 1,000,000 = 3,000,000 characters and is cut to 70,000 before it goes to
  // the page.
  expect((await ask("git/info")) as { error: string }).toHaveProperty("error.length", 70_000);
});

test("app views are for the page itself, and the host learns when its document is gone", async () => {
  const { ask, page, host } = startRouter();
  expect(await ask("mcpApp/read", {}, false)).toMatchObject({
    error: "MCP App requests require the application main frame.",
  });
  // The refusal happens in the router, before the host sees anything of the request.
  expect(host.handle).not.toHaveBeenCalled();
  // Only a page that has reported ready is registered and watched, so without this the navigations
  // below would go unnoticed.
  page.post(PUSH_READY_CHANNEL);
  page.happen("navigationStart", { url: "", mainFrame: true, sameDocument: true });
  page.happen("navigationStart", { url: "", mainFrame: false, sameDocument: false });
  expect(host.leave).not.toHaveBeenCalled();
  // Of the three navigations only this one replaces the page's document; the others stay within it
  // or concern an inner frame.
  page.happen("navigationStart", { url: "", mainFrame: true, sameDocument: false });
  expect(host.leave.mock.calls).toEqual([[page]]);
});

test("a push is done when every page that listens has taken it", async () => {
  const { open, page, router } = startRouter();
  const other = open().page;
  page.post(PUSH_READY_CHANNEL);
  other.post(PUSH_READY_CHANNEL);
  const delivered = vi.fn();
  const push: BridgePush = { kind: "sessions-changed", sessions: [] };
  void router.broadcast(push).then(delivered);
  // Each window gets its own delivery number: this page has 1, the other one 2.
  expect(page.sent).toEqual([{ channel: PUSH_CHANNEL, value: { deliveryId: 1, push } }]);
  page.post(PUSH_ACK_CHANNEL, 1);
  await Promise.resolve();
  expect(delivered).not.toHaveBeenCalled();
  // The crash stands in for the acknowledgement that can no longer come, and so releases the
  // broadcast.
  other.happen("rendererGone", { reason: "crashed" });
  await vi.waitFor(() => expect(delivered).toHaveBeenCalled());
  void router.broadcast(push);
  // The crashed page is no longer ready and stays at one push, while the first one gets its
  // second.
  expect([page.sent.length, other.sent.length]).toEqual([2, 1]);
});

test("a page that takes no pushes holds up nobody", async () => {
  const { page, router } = startRouter(() => false);
  page.post(PUSH_READY_CHANNEL);
  // Returns at once, as no delivery is made; a page that counted but never acknowledged would hold
  // this up until the timeout.
  await router.broadcast({ kind: "sessions-changed", sessions: [] });
  expect(page.sent).toEqual([]);
});
