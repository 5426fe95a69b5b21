import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { NOOP_ANALYTICS } from "../host/analytics/events.ts";
import { Bridge } from "../host/bridge/bridge.ts";
import { setLogSink } from "../host/diagnostics/log.ts";
import { setHostEnvironment } from "../host/environment/environment.ts";
import { temporaryStore } from "../host/files/temporary-folder.fixture.ts";
import { RunnerRouter } from "../host/runners/runner-router.ts";
import { APP_CHANNEL, BOOTSTRAP_CHANNEL, REQUEST_CHANNEL } from "../shared/protocol/ipc-protocol.ts";
import { createFakeShell } from "../shell/fake-shell.ts";
import { startDesktop } from "./app.ts";

let root: string;
beforeEach(() => {
  root = temporaryStore();
  vi.spyOn(console, "error").mockImplementation(() => {});
  setLogSink(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  setHostEnvironment({});
});

test("the workbench opens, answers its page, and leaves in order", async () => {
  writeFileSync(join(root, "settings.json"), '{"language":"en"}');
  writeFileSync(
    join(root, "sessions.json"),
    JSON.stringify({ a: { cwd: root, title: "Plan", vorqCloudClone: {} } }),
  );
  const shell = createFakeShell({ folders: { userData: root, program: root, resources: root } });
  const analytics = { ...NOOP_ANALYTICS, capture: vi.fn(), shutdown: vi.fn(async () => {}) };
  await startDesktop({ shell, bridgeScript: "", analytics });

  const page = shell.windows()[0]?.page;
  expect(page?.ask(BOOTSTRAP_CHANNEL)).toMatchObject({
    settings: { language: "en" },
    auth: { signingIn: false },
  });
  const request = { id: 1, method: "sessions/list" };
  expect(await page?.request(REQUEST_CHANNEL, request)).toMatchObject({
    ok: true,
    result: { sessions: [{ id: "a", title: "Plan" }] },
  });
  expect(analytics.capture.mock.calls).toEqual([["vrq_code_app_started", undefined]]);
  const save = { id: 2, method: "app/settings/save", params: { patch: { theme: "light" } } };
  expect(await page?.request(APP_CHANNEL, save)).toMatchObject({ ok: true });
  expect(shell.theme.source).toBe("light");

  expect([shell.requestQuit(), shell.requestQuit()]).toEqual([true, true]);
  await vi.waitFor(() => expect(shell.exitCode).toBe(0));
  expect(analytics.shutdown).toHaveBeenCalledTimes(1);
  await expect(page?.request(REQUEST_CHANNEL, request)).rejects.toThrow("Nothing handles");
});

test("while git still works after the end, the next start gets the browser's profile", async () => {
  const shell = createFakeShell({ folders: { userData: root, program: root, resources: root } });
  await startDesktop({ shell, bridgeScript: "" });
  let end = () => {};
  vi.spyOn(Bridge.prototype, "finish").mockReturnValue(new Promise<void>((resolve) => (end = resolve)));
  shell.requestQuit();
  await vi.waitFor(() => expect(shell.calls).toContainEqual(expect.objectContaining({ name: "endBrowser" })));
  expect(shell.exitCode).toBeUndefined();
  end();
  await vi.waitFor(() => expect(shell.exitCode).toBe(0));
});

test("a model of the person's own is enough for the menus, without an account", async () => {
  writeFileSync(join(root, "settings.json"), '{"language":"en","model":"user-atlas-1/atlas"}');
  const shell = createFakeShell({ folders: { userData: root, program: root, resources: root } });
  await startDesktop({ shell, bridgeScript: "" });
  const [file] = shell.applicationMenu;
  expect(file).toMatchObject({
    items: expect.arrayContaining([
      expect.objectContaining({ label: "Open folder", enabled: true }),
      expect.objectContaining({ label: "Log out", enabled: false }),
    ]),
  });
  shell.requestQuit();
  await vi.waitFor(() => expect(shell.exitCode).toBe(0));
});

test("while the settings can't be read, links open and the window is looked at as before", async () => {
  writeFileSync(join(root, "settings.json"), '{"webLinkDestination":"system"}');
  const shell = createFakeShell({ folders: { userData: root, program: root, resources: root } });
  await startDesktop({ shell, bridgeScript: "" });
  writeFileSync(join(root, "settings.json"), '{"webLinkDestination":');
  const [window] = shell.windows();
  window?.happen("focus");
  expect(window?.page.sent.map(({ value }) => value)).toContainEqual({ kind: "activated" });
  window?.page.rules?.newWindow("https://example.org/");
  expect(shell.calls).toMatchObject([{ name: "openAddress", values: ["https://example.org/"] }]);
  shell.requestQuit();
  await vi.waitFor(() => expect(shell.exitCode).toBe(0));
});

test("a start that fails leaves nothing running", async () => {
  const shell = createFakeShell({ folders: { userData: root, program: root, resources: root } });
  vi.spyOn(shell, "openWindow").mockImplementation(() => {
    throw new Error("no display");
  });
  const ended = vi.spyOn(RunnerRouter.prototype, "dispose");
  await expect(startDesktop({ shell, bridgeScript: "" })).rejects.toThrow("no display");
  expect(ended).toHaveBeenCalled();
});

test("with broken settings and a broken list the window opens, and says what is missing", async () => {
  for (const name of ["settings.json", "sessions.json"]) writeFileSync(join(root, name), "{ broken");
  const shell = createFakeShell({ folders: { userData: root, program: root, resources: root } });
  await startDesktop({ shell, bridgeScript: "" });
  expect(shell.windows()).toHaveLength(1);
  shell.windows()[0]?.page.happen("loading", false);
  const text = expect.stringMatching(/sessions\.json, settings\.json.*broken/);
  expect(shell.calls).toMatchObject([{ name: "message", values: [{ text }] }]);
  shell.requestQuit();
  await vi.waitFor(() => expect(shell.exitCode).toBe(0));
});

test("a list of sessions that is none ends the start before a window opens", async () => {
  writeFileSync(join(root, "sessions.json"), "[]");
  const shell = createFakeShell({ folders: { userData: root } });
  await expect(startDesktop({ shell, bridgeScript: "" })).rejects.toThrow("sessions.json");
  expect(shell.windows()).toEqual([]);
});
