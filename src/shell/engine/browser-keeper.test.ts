/*
 * Checks how the shell recovers from a browser that ends or can't open windows, without starting a
 * real one. The keeper gets engines that live until `kill`, and a replaced `Frame.open` hands it
 * windows at once. Killing such an engine settles both `connection.closed` and `ended`, which
 * drives the keeper's restart. Pauses and measured lifetimes follow the fake clock, so the tests
 * advance it before they look at the callbacks.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Frame } from "../frame/frame.ts";
import { ChannelTable } from "../pages/channels.ts";
import { ShellTheme } from "../theme.ts";
import { Window, type WindowHost } from "../windows/shell-window.ts";
import { BrowserKeeper } from "./browser-keeper.ts";
import type { Engine } from "./engine.ts";

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "error").mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** A browser that runs until it is killed. */
function browser(wasStopped = false): Engine {
  let kill = () => {};
  const closed = new Promise<void>((end) => {
    kill = end;
  });
  return {
    home: "",
    connection: { closed },
    ended: closed.then(() => ""),
    wasStopped: () => wasStopped,
    kill,
  } as unknown as Engine;
}

test("a browser that ends is started again, also when that fails at first", async () => {
  vi.spyOn(Frame, "open").mockResolvedValue({ on() {} } as unknown as Frame);
  const start = vi.fn(async () => {
    // The running call is already counted, so the first start succeeds, the second fails, and the
    // third succeeds after the keeper's pause.
    if (start.mock.calls.length === 2) throw new Error("There is no memory.");
    return browser();
  });
  const events = { frame: async () => {}, lost: vi.fn(), returned: vi.fn(), gaveUp: vi.fn() };
  const keeper = new BrowserKeeper(start, events);
  await keeper.started;
  // A life of 60 seconds is beyond the 10 that count as short, so this end doesn't bring giving up
  // nearer.
  await vi.advanceTimersByTimeAsync(60_000);
  keeper.replace();
  await vi.advanceTimersByTimeAsync(5000);
  expect([events.lost, events.returned, events.gaveUp].map(({ mock }) => mock.calls.length)).toEqual([
    1, 1, 0,
  ]);
});

test.each([
  ["crashes", false, 1],
  ["is ended by others", true, 0],
])("a browser that %s again and again", async (_, wasStopped, givenUp) => {
  vi.spyOn(Frame, "open").mockResolvedValue({ on() {} } as unknown as Frame);
  const events = { frame: async () => {}, lost: vi.fn(), returned: vi.fn(), gaveUp: vi.fn() };
  const keeper = new BrowserKeeper(async () => browser(wasStopped), events);
  await keeper.started;
  // The lives last 0, 3 and 3 seconds, all short, so the third end makes the keeper give up. The
  // fourth `replace` then meets a rejected engine and does nothing. With `wasStopped`, each end
  // sets the count back to zero.
  for (let time = 0; time < 4; time++) {
    keeper.replace();
    await vi.advanceTimersByTimeAsync(3000);
  }
  expect(events.gaveUp).toHaveBeenCalledTimes(givenUp);
});

test("a window that can't be opened gets another browser, a panel waits for the next click", async () => {
  const replaceBrowser = vi.fn();
  const host = {
    ...{ channels: new ChannelTable(), theme: new ShellTheme(), nextPageId: () => 1, workAreas: () => [] },
    ...{ openFrame: () => Promise.reject(new Error("It took too long.")), replaceBrowser },
  } as unknown as WindowHost;
  const options = { url: "", bridge: "", bounds: { width: 10, height: 10 } };
  const panel = new Window(host, { ...options, kind: "panel" });
  await vi.advanceTimersByTimeAsync(1);
  expect([panel.visible, replaceBrowser.mock.calls.length]).toEqual([false, 0]);
  const window = new Window(host, { ...options, kind: "main" });
  await vi.advanceTimersByTimeAsync(1);
  expect([window.visible, replaceBrowser.mock.calls.length]).toEqual([true, 1]);
});
