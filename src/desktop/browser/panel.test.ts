import { afterEach, beforeEach, expect, test } from "vitest";
import type { Subsystem } from "../../host/bridge/subsystem.ts";
import { temporaryStore } from "../../host/files/temporary-folder.fixture.ts";
import { saveRegistry, setSessionArchived } from "../../host/sessions/registry-store.ts";
import type { BrowserAction } from "../../host/tools/browser-action.ts";
import type { BrowserAutomationState, BrowserState } from "../../shared/browser/browser-state.ts";
import { createFakeShell, type FakePage, type FakeShell, type FakeTab } from "../../shell/fake-shell.ts";
import { browser } from "./browser.ts";

let folder: string;
let shell: FakeShell;
let page: FakePage;
let tabs: FakeTab[];
let subsystem: Subsystem;

beforeEach(() => {
  folder = temporaryStore();
  const entry = { cwd: folder, title: "", createdAt: 1, updatedAt: 1 };
  saveRegistry({ one: entry, two: entry, old: { ...entry, archived: true } });
  shell = createFakeShell({ folders: { userData: folder } });
  const bounds = { width: 1200, height: 800 };
  const window = shell.openWindow({ url: shell.home, bridge: "", bounds });
  page = window.page as FakePage;
  tabs = window.tabs as FakeTab[];
  subsystem = browser({ shell, mainWindow: () => window });
  post("bounds", { x: 700, y: 100, width: 500, height: 700 });
});
afterEach(async () => {
  await subsystem.dispose?.();
});

const post = (name: string, value?: unknown) => page.post(`vorq:browser/${name}`, value);
const ask = <Answer>(name: string, value?: unknown) =>
  page.request(`vorq:browser/${name}`, value) as Promise<Answer>;
const state = () => ask<BrowserState>("state/get");
const control = (request: object) => ask<BrowserAutomationState>("automation/control", request);
const act = (action: object, sessionId = "one", signal = new AbortController().signal) =>
  subsystem.carriesOut?.browser?.execute(sessionId, { sessionId, ...action } as BrowserAction, signal);

/** Lets an action start if it does not have to wait for others. */
const begun = () => new Promise((resolve) => setImmediate(resolve));

/** Simulates that the newest tab shows this page. */
function commit(url: string, tab = tabs.at(-1)): void {
  tab?.page.happen("loading", true);
  tab?.page.navigate({ url });
  tab?.page.happen("committed", { url, mainFrame: true, sameDocument: false });
  tab?.page.happen("loading", false);
}

test("a refused address changes nothing, whatever the engine still tells of it", async () => {
  post("visible", true);
  await ask("navigate", "https://loja.example");
  const [tab] = tabs;
  const { page: site } = tab ?? {};
  if (!tab || !site) throw new Error("No tab was opened.");
  commit("https://loja.example/");
  site.happen("title", "Loja");
  const shown = await state();
  expect(shown).toMatchObject({ url: "https://loja.example/", title: "Loja", ready: true, loading: false });
  expect(tab.state).toBe("shown");

  site.happen("loading", true);
  expect(site.navigate({ url: "http://elsewhere.example/", redirect: true })).toBe(false);
  site.happen("title", "elsewhere.example");
  expect(await state()).toEqual(shown);
  site.happen("loadFailed", { code: -3, description: "", url: "http://elsewhere.example/", mainFrame: true });
  site.happen("loading", false);
  expect(await state()).toEqual(shown);

  // The next load shows the progress again.
  site.happen("loading", true);
  expect((await state()).loading).toBe(true);
  site.happen("rendererGone", { reason: "crashed" });
  expect(await state()).toMatchObject({ loading: false, error: { code: "crashed" } });
  expect(tab.state).toBe("hidden");
  await ask("navigate", "ftp://x");
  expect(await state()).toMatchObject({ url: "ftp://x", error: { code: "invalid-url" } });
});

test("a page that a site made itself doesn't stand under the site's address", async () => {
  await ask("navigate", "https://loja.example");
  commit("https://loja.example/");
  const url = "blob:https://anuncio.example/1";
  tabs[0]?.page.happen("committed", { url, mainFrame: true, sameDocument: false });
  expect(await state()).toMatchObject({ url, ready: false, error: { code: "invalid-url" } });
});

test("the panel hears of a page that leaves while the person is in it", async () => {
  await ask("navigate", "https://loja.example");
  commit("https://loja.example/");
  const site = tabs[0]?.page;
  Object.defineProperty(site, "focused", { value: true });
  site?.happen("rendererGone", { reason: "crashed" });
  const told = page.sent.findLast(({ channel }) => channel === "vorq:browser/state");
  expect(told?.value).toMatchObject({ hadKeyboard: true });
});

test("an address that leads nowhere costs nobody the page that stood there", async () => {
  post("visible", true);
  await ask("navigate", "https://mine.example");
  commit("https://mine.example/");
  const mine = { url: "https://mine.example/", ready: true, loading: false, error: null };
  await ask("navigate", "http://elsewhere.example");
  expect(await state()).toMatchObject({ error: { code: "invalid-url" }, canGoBack: true });
  post("back");
  expect(await state()).toMatchObject({ ...mine, canGoBack: false });
  const stays = () => tabs[0]?.page.happen("kept", undefined);
  for (const end of [() => post("stop"), stays]) {
    // No server uses this port, so it is tried for seconds.
    const waiting = ask("navigate", "http://127.0.0.1:1");
    expect(await state()).toMatchObject({ loading: true, ready: false });
    end();
    await waiting;
    expect(await state()).toMatchObject(mine);
    expect(tabs[0]?.state).toBe("shown");
  }
});

test("each session sees its own page, or the person's, in the panel's place", async () => {
  await ask("navigate", "https://mine.example");
  commit("https://mine.example/");
  post("context", "one");
  post("visible", true);
  const opening = act({ action: "open_tab", url: "https://one.example" })?.catch(() => {});
  await begun();
  const [mine, agents] = tabs;
  expect([mine?.state, agents?.bounds]).toEqual(["hidden", { x: 700, y: 100, width: 500, height: 700 }]);
  commit("https://one.example/");
  expect(agents?.state).toBe("shown");

  post("context", "two");
  expect([mine?.state, agents?.state]).toEqual(["hidden", "painted"]);
  expect(agents?.bounds).toEqual({ x: 0, y: 0, width: 500, height: 700 });
  post("visible", true);
  expect(await state()).toMatchObject({ url: "https://mine.example/" });
  expect(mine?.state).toBe("shown");
  for (const unknown of ["old", "none", "x".repeat(257), 7]) post("context", unknown);
  expect(mine?.state).toBe("shown");
  // After a reload, the page has to report its panel again.
  page.happen("navigationStart", { url: shell.home, mainFrame: true, sameDocument: false });
  expect(mine?.state).toBe("hidden");
  await subsystem.keeper?.forget("one");
  expect(tabs).toHaveLength(1);
  await opening;
});

test("an agent opens no page over the one in which the person is, and can't close it unnoticed", async () => {
  post("context", "one");
  post("visible", true);
  await ask("navigate", "https://mine.example");
  commit("https://mine.example/");
  Object.defineProperty(tabs[0]?.page, "focused", { value: true });
  const opening = act({ action: "open_tab", url: "https://one.example" })?.catch(() => {});
  await begun();
  expect(tabs.map((tab) => tab.state)).toEqual(["shown", "painted"]);
  await control({ command: "attach", sessionId: "one" });
  await act({ action: "release_session" });
  await opening;
  const told = page.sent.filter(({ channel }) => channel === "vorq:browser/state").map(({ value }) => value);
  expect(told).toContainEqual(expect.objectContaining({ hadKeyboard: true }));
});

test("what the person does comes first, and only what they touch is taken from its agent", async () => {
  post("context", "one");
  post("visible", true);
  const first = act({ action: "open_tab", url: "https://one.example" });
  const waiting = act({ action: "open_tab", url: "https://one.example/2" });
  const other = act({ action: "list_tabs" }, "two");
  await begun();
  const failures = [
    expect(first).rejects.toThrow("Its effects may already have occurred"),
    expect(waiting).rejects.toThrow("cancelled before dispatch"),
  ];
  await ask("navigate", "https://mine.example");
  await Promise.all(failures);
  expect(await other).toMatchObject({ tabs: [] });

  await expect(act({ action: "open_tab", url: "https://a.example" })).rejects.toThrow("manual control");
  expect(await act({ action: "list_tabs" })).toMatchObject({ session: { paused: true } });
  expect(await control({ command: "resume" })).toMatchObject({ sessionId: "one", paused: false });
  expect(await act({ action: "release_session" })).toMatchObject({ message: "Browser session released." });
  expect(tabs).toHaveLength(0);
});

test("an agent gets a page of the person's only from their hands", async () => {
  await ask("navigate", "https://mine.example");
  commit("https://mine.example/");
  const { tabs: open } = await ask<BrowserAutomationState>("automation/get");
  const tabId = open[0]?.id;
  await expect(act({ action: "attach_session", tabId })).rejects.toThrow("not attached");
  await control({ command: "attach", sessionId: "one" });
  expect(await act({ action: "attach_session", tabId })).toMatchObject({ tabs: [{ tabId }] });
  await expect(control({ command: "attach", sessionId: "two" })).rejects.toThrow("another session");
  await expect(act({ action: "close_tab", tabId }, "two")).rejects.toThrow("not attached");
  await control({ command: "close_tab" });
  expect(await act({ action: "list_tabs" })).toMatchObject({ session: { paused: false }, tabs: [] });
});

test("a page with unsaved text is closed only when the person gives that text up", async () => {
  await ask("navigate", "https://form.example");
  commit("https://form.example/");
  const site = tabs[0]?.page;
  const isKept = async () => {
    // Its frames go on loading while the person is asked.
    const moved = { url: "https://advert.example/", mainFrame: false, sameDocument: false };
    site?.happen("navigationStart", moved);
    site?.happen("kept", undefined);
    throw new Error("ERR_ABORTED");
  };
  Object.assign(site ?? {}, { load: isKept });
  await control({ command: "close_tab" });
  expect(await state()).toMatchObject({ url: "https://form.example/", ready: true });
  // No server uses this port, so it is tried for seconds.
  const waiting = ask("navigate", "http://127.0.0.1:1");
  await control({ command: "close_tab" });
  await waiting;
  expect(await state()).toMatchObject({ url: "https://form.example/", ready: true, loading: false });
  Object.assign(site ?? {}, { load: async () => {} });
  await control({ command: "close_tab" });
  expect(tabs).toHaveLength(0);
});

test("pages follow their session to its new id, and leave with it", async () => {
  await ask("navigate", "https://mine.example");
  await control({ command: "attach", sessionId: "one" });
  await subsystem.keeper?.move?.("one", "two");
  expect(await act({ action: "list_tabs" }, "two")).toMatchObject({ tabs: [{ attached: true }] });
  setSessionArchived("two", true);
  subsystem.hear?.({ kind: "sessions-changed", sessions: [] });
  expect(tabs).toHaveLength(0);
  await expect(act({ action: "list_tabs" }, "two")).rejects.toThrow("session is unavailable");
});

test("there are limits to tabs and to actions that wait", async () => {
  const open = () => act({ action: "open_tab", url: "https://one.example" });
  const all = Promise.allSettled(Array.from({ length: 32 }, open));
  await expect(open()).rejects.toThrow("queue is full");
  await subsystem.keeper?.forget("one");
  expect((await all).every(({ status }) => status === "rejected")).toBe(true);
  for (let count = tabs.length; count < 12; count++) {
    const action = new AbortController();
    const opening = act({ action: "open_tab", url: "https://one.example" }, "one", action.signal);
    void begun().then(() => action.abort());
    await expect(opening).rejects.toThrow("effects may already have occurred");
  }
  await expect(act({ action: "open_tab", url: "https://one.example" })).rejects.toThrow("The limit is 12.");
  expect(tabs).toHaveLength(12);
});

test("nobody but the workbench's own page has a part in it", async () => {
  const other = shell.openWindow({ url: shell.home, bridge: "", bounds: { width: 1, height: 1 } });
  const stranger = other.page as FakePage;
  await expect(stranger.request("vorq:browser/automation/get")).rejects.toThrow("Unauthorized");
  expect(await stranger.request("vorq:browser/history/list")).toEqual([]);
  await stranger.request("vorq:browser/navigate", "https://a.example");
  await page.request("vorq:browser/navigate", "https://a.example", false);
  expect(tabs).toHaveLength(0);
});
