import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { setLogSink } from "../../host/diagnostics/log.ts";
import { setSessionName } from "../../host/sessions/session-names.ts";
import { IDLE_AUTH_STATE } from "../../shared/account/auth-state.ts";
import type { BridgePush } from "../../shared/protocol/bridge-push.ts";
import {
  APP_CHANNEL,
  BOOTSTRAP_CHANNEL,
  type IpcReply,
  PUSH_ACK_CHANNEL,
  PUSH_CHANNEL,
  PUSH_READY_CHANNEL,
  REQUEST_CHANNEL,
  SHELL_CHANNEL,
} from "../../shared/protocol/ipc-protocol.ts";
import { createFakeShell } from "../../shell/fake-shell.ts";
import { createIpcRouter, type IpcServices } from "./ipc-router.ts";

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "ipc-"));
  process.env.VORQ_STORE_ROOT = root;
  setLogSink(() => {});
  store("settings.json", { language: "en", theme: "dark" });
});
afterEach(() => {
  delete process.env.VORQ_STORE_ROOT;
  rmSync(root, { recursive: true });
});

const store = (name: string, value: object) => writeFileSync(join(root, name), JSON.stringify(value));

function startRouter(more: Partial<IpcServices> = {}) {
  const shell = createFakeShell();
  const open = () => shell.openWindow({ url: "", bridge: "", bounds: { width: 1, height: 1 } });
  const { page } = open();
  const handle = vi.fn(async (method: string, _params: unknown): Promise<unknown> => ({ method }));
  const bridge = { handle, releaseMcpAppViews: vi.fn(), sessionsChanged: vi.fn() };
  const surface = { rebuildMenu: vi.fn(), forget: vi.fn(), notifyPullRequest: vi.fn(), sendIntent: vi.fn() };
  const router = createIpcRouter({
    shell,
    bridge,
    auth: { snapshot: () => IDLE_AUTH_STATE, onChange: () => () => {} },
    surface: surface as unknown as IpcServices["surface"],
    menus: { showContextMenu: async () => "picked", showApplicationMenu() {} },
    titleBar: { insetTitleBar: false, customTitleBar: true },
    handleAppRequest: async (method) => ({ method }),
    ...more,
  });
  onTestFinished(() => router.dispose());
  let id = 0;
  const send = (channel: string) => async (method: string, params?: unknown, mainFrame?: boolean) =>
    (await page.request(channel, { id: ++id, method, params }, mainFrame)) as IpcReply;
  return {
    shell,
    open,
    page,
    bridge,
    surface,
    router,
    ask: send(REQUEST_CHANNEL),
    askApp: send(APP_CHANNEL),
  };
}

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
  const { ask, page, bridge } = startRouter();
  expect(await ask("git/info", { cwd: "/shop" })).toEqual({
    id: 1,
    ok: true,
    result: { method: "git/info" },
  });
  expect(bridge.handle).toHaveBeenCalledWith("git/info", { cwd: "/shop" }, page);
  bridge.handle.mockRejectedValue(new Error("no repository"));
  expect(await ask("git/info")).toEqual({ id: 2, ok: false, error: "no repository" });
});

test("app views are for the page itself, and end with its document", async () => {
  const { ask, page, bridge } = startRouter();
  expect(await ask("mcpApp/read", {}, false)).toMatchObject({ ok: false });
  expect(bridge.handle).not.toHaveBeenCalled();
  await ask("mcpApp/read");
  await ask("mcpApp/read");
  page.happen("navigationStart", { url: "", mainFrame: true, sameDocument: true });
  page.happen("navigationStart", { url: "", mainFrame: false, sameDocument: false });
  expect(bridge.releaseMcpAppViews).not.toHaveBeenCalled();
  page.happen("navigationStart", { url: "", mainFrame: true, sameDocument: false });
  expect(bridge.releaseMcpAppViews.mock.calls).toEqual([[page]]);
});

test("a scheduled run ends before its session does, and takes the place of a cancel", async () => {
  const cancelSession = vi.fn(async () => true);
  const { ask, bridge } = startRouter({ scheduler: { cancelSession } });
  expect(await ask("agent/cancel", { sessionId: "s" })).toMatchObject({ ok: true, result: {} });
  expect(bridge.handle).not.toHaveBeenCalled();
  await ask("sessions/delete", { sessionId: "s" });
  expect(cancelSession).toHaveBeenLastCalledWith("s");
  expect(bridge.handle).toHaveBeenCalledWith("sessions/delete", { sessionId: "s" }, expect.anything());
});

test("sessions are listed by the names that the person gave them, and a deleted one is announced no more", async () => {
  const { ask, bridge, surface } = startRouter();
  setSessionName("next", "Mine");
  bridge.handle.mockResolvedValue({ sessions: [{ id: "next", title: "Plan" }] });
  expect(await ask("sessions/list")).toMatchObject({ result: { sessions: [{ title: "Mine" }] } });
  await ask("sessions/delete", { sessionId: "next" });
  expect(surface.forget).toHaveBeenCalledWith("next");
});

test("saved settings change the theme and the menu, and what follows can't undo the save", async () => {
  const onSettingsSaved = vi.fn(() => {
    throw new Error("offline");
  });
  const { shell, page, askApp, surface } = startRouter({ onSettingsSaved });
  expect(page.ask(BOOTSTRAP_CHANNEL)).toMatchObject({
    settings: { theme: "dark" },
    systemDark: true,
    customTitleBar: true,
    version: "1.0.0",
  });
  store("settings.json", { language: "en", theme: "light" });
  expect(await askApp("app/settings/save")).toMatchObject({ ok: true });
  expect(shell.theme.source).toBe("light");
  expect(page.sent).toEqual([{ channel: SHELL_CHANNEL, value: { kind: "system-theme", systemDark: false } }]);
  expect(surface.rebuildMenu).toHaveBeenCalled();
  expect(onSettingsSaved).toHaveBeenCalled();
});

test("a push is done when every page that listens has taken it", async () => {
  const { open, page, router } = startRouter();
  const other = open().page;
  page.post(PUSH_READY_CHANNEL);
  other.post(PUSH_READY_CHANNEL);
  const delivered = vi.fn();
  const push: BridgePush = { kind: "sessions-changed", sessions: [] };
  void router.broadcast(push).then(delivered);
  expect(page.sent).toEqual([{ channel: PUSH_CHANNEL, value: { deliveryId: 1, push } }]);
  page.post(PUSH_ACK_CHANNEL, 1);
  await Promise.resolve();
  expect(delivered).not.toHaveBeenCalled();
  other.happen("rendererGone", { reason: "crashed" });
  await vi.waitFor(() => expect(delivered).toHaveBeenCalled());
  void router.broadcast(push);
  expect([page.sent.length, other.sent.length]).toEqual([2, 1]);
});
