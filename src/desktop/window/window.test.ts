/*
 * Checks where a saved window opens, where a link leads, which dictionary is chosen, and how the
 * main window copes with closing, loading and crashes. The placement tests write
 * window-bounds.json into the folder in root and read it back through readWindowBounds. The window
 * tests run MainWindow on a fake shell that has the same folder for its user data, and play the
 * system by sending events to its window and page. Timers are fake throughout, so a delay passes
 * when a test advances it.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { temporaryStore } from "../../host/files/temporary-folder.fixture.ts";
import { getDesktopSettings } from "../../host/settings/desktop-settings.ts";
import { createFakeShell } from "../../shell/fake-shell.ts";
import { linkTarget } from "./links.ts";
import { MainWindow } from "./main-window.ts";
import { spellCheckerLanguage } from "./spell-checker.ts";
import { readWindowBounds } from "./window-bounds.ts";

let root: string;
beforeEach(() => {
  root = temporaryStore();
  vi.useFakeTimers();
  vi.spyOn(console, "error").mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const USUAL = { width: 1360, height: 900 };

// The work area is 1920 by 1040. A window starting at x 1920 shows no pixel and gets the usual
// size. At 1900 a strip of 20 pixels is seen, so the window is moved: x to 1920 - 1000 = 920 and y
// to 1040 - 700 = 340. Without y, the given x is passed on without being compared with the
// displays.
test.each<[string, object]>([
  ['{"x":10,"y":10,"width":500,"height":300}', { x: 10, y: 10, width: 940, height: 600 }],
  ['{"x":1920,"y":0,"width":1000,"height":700}', USUAL],
  ['{"x":-60,"y":-30,"width":2560,"height":1440}', { x: 0, y: 0, width: 1920, height: 1040 }],
  ['{"x":1900,"y":400,"width":1000,"height":700}', { x: 920, y: 340, width: 1000, height: 700 }],
  ['{"x":5000,"width":1000,"height":700}', { x: 5000, width: 1000, height: 700 }],
  ['{"x":0,"y":0,"width":"1000","height":700}', USUAL],
  ["[1]", USUAL],
  ["{", USUAL],
])("a window saved as %s opens where it can be seen", (saved, bounds) => {
  writeFileSync(join(root, "window-bounds.json"), saved);
  expect(readWindowBounds(root, [{ x: 0, y: 0, width: 1920, height: 1040 }])).toEqual(bounds);
});

test.each([
  { x: 0, y: 24, width: 1280, height: 776 },
  // A common display at 200 %.
  { x: 0, y: 0, width: 960, height: 540 },
])("the first window and a saved one fit a small display", (small) => {
  const { width, height } = small;
  // Nothing is saved yet, so this is the default size cut to the display, without a position.
  expect(readWindowBounds(root, [small])).toEqual({ width, height });
  writeFileSync(join(root, "window-bounds.json"), '{"x":0,"y":0,"width":1360,"height":900}');
  // The display wins over the minimum size: a height of 540 is below the 600 that a saved window
  // is otherwise raised to. On the first display, y moves from 0 to 24, where the work area
  // begins.
  expect(readWindowBounds(root, [small])).toEqual(small);
});

test("a window lies over two displays only as long as all of it is seen", () => {
  const displays = [
    { x: 0, y: 0, width: 1280, height: 800 },
    { x: 1280, y: 0, width: 1280, height: 960 },
  ];
  const open = (bounds: object) => {
    writeFileSync(join(root, "window-bounds.json"), JSON.stringify(bounds));
    return readWindowBounds(root, displays);
  };
  const over = { x: 100, y: 50, width: 2000, height: 700 };
  // The parts seen, 1180 by 700 and 820 by 700, add up to the whole window, so it stays as it is.
  expect(open(over)).toEqual(over);
  // Here the lower edge reaches y 920, below the first display's 800. Part of the window is
  // hidden, so it is cut and moved to fit the display that shows most of it.
  expect(open({ x: 20, y: 20, width: 1500, height: 900 })).toEqual(displays[0]);
});

const usual = { webLinkDestination: "system", devLinkDestination: "built-in" } as const;

test.each<[string, Partial<Record<keyof typeof usual, "system" | "built-in">>, object]>([
  ["http://0.0.0.0:5173/a", {}, { where: "built-in", url: "http://localhost:5173/a" }],
  [
    "http://127.0.0.1:5173/",
    { devLinkDestination: "system" },
    { where: "system", url: "http://127.0.0.1:5173/" },
  ],
  ["https://example.org", {}, { where: "system", url: "https://example.org/" }],
  [
    "https://example.org",
    { webLinkDestination: "built-in" },
    { where: "built-in", url: "https://example.org/" },
  ],
  [
    `https://example.org/?${"x".repeat(4000)}`,
    { webLinkDestination: "built-in" },
    { where: "built-in", url: `https://example.org/?${"x".repeat(4000)}` },
  ],
  [
    "https://ana:pw@example.org/",
    { webLinkDestination: "built-in" },
    { where: "system", url: "https://ana:pw@example.org/" },
  ],
  [
    "http://example.org/",
    { webLinkDestination: "built-in" },
    { where: "system", url: "http://example.org/" },
  ],
  ["mailto:ana@example.org", {}, { where: "refused" }],
  ["nowhere", {}, { where: "nowhere" }],
])("the link %s with %j", (address, changed, target) =>
  expect(linkTarget(address, { ...usual, ...changed })).toEqual(target),
);

// In the first row en-GB wins although en-AU is offered first. In the second no preferred name is
// there, and en-AU matches by its base language.
test.each([
  ["en", ["en-AU", "en-GB"], "en-GB"],
  ["en", ["pt-BR", "en-AU"], "en-AU"],
  ["pt-BR", ["pt-PT"], "pt-PT"],
  ["en", ["pt-BR"], null],
] as const)("%s is spelled, of %j, with %s", (language, offered, dictionary) =>
  expect(spellCheckerLanguage(language, [...offered])).toBe(dictionary),
);

function openWindow() {
  const shell = createFakeShell({ folders: { userData: root } });
  const onClosed = vi.fn();
  const onStuck = vi.fn();
  const isFrameAllowed = (url: string) => url === "http://127.0.0.1:4000/live";
  const main = new MainWindow({
    shell,
    bridgeScript: "",
    settings: getDesktopSettings,
    isFrameAllowed,
    onStuck,
    onFocus() {},
    onBlur() {},
    onClosed,
  });
  main.open();
  // Looks the window up on each call, because a test may close one and open another.
  const current = () => {
    const [window] = shell.windows();
    if (!window) throw new Error("No window is open.");
    return window;
  };
  return { shell, main, onClosed, onStuck, current };
}

test("what the page is asked before it stands waits for it, across windows", () => {
  const { main, current, onClosed } = openWindow();
  const paneCount = (count: number) => ({ kind: "paneCount", count }) as const;
  // One more than the 32 that are expected to wait, so that the oldest has to give way.
  for (let count = 1; count <= 33; count++) main.sendIntent(paneCount(count));
  current().close();
  expect(onClosed).toHaveBeenCalled();
  main.activateApp();
  const { page } = current();
  page.happen("loading", true);
  page.happen("loading", false);
  vi.runAllTimers();
  const counts = () => page.sent.map(({ value }) => (value as { intent: { count: number } }).intent.count);
  // Numbers 2 to 33, in the order sent: the first was dropped, and the rest outlived the window
  // they were meant for.
  expect(counts()).toEqual(Array.from({ length: 32 }, (_, index) => index + 2));
  main.sendIntent(paneCount(34));
  expect(counts().at(-1)).toBe(34);
  // A page that loads again can't take requests, so 35 must not arrive and 34 stays the last.
  page.happen("loading", true);
  main.sendIntent(paneCount(35));
  expect(counts().at(-1)).toBe(34);
});

test("the page stays at home, and its frames show live previews only", () => {
  const { shell, current } = openWindow();
  const { page } = current();
  // Tells whether the page's rules let a navigation happen, by default one of the main frame.
  const goes = (url: string, mainFrame = true) => page.navigate({ url, mainFrame });
  // A query and a fragment still count as home. The last address begins with the home address too,
  // so comparing beginnings alone would let it through.
  expect([goes(`${shell.home}?a#b`), goes("https://example.org/"), goes(`${shell.home}.evil`)]).toEqual([
    true,
    false,
    false,
  ]);
  const live = "http://127.0.0.1:4000/live";
  // The preview address is for frames alone, and the home address for the main frame alone.
  expect([goes(live, false), goes(live), goes(shell.home, false)]).toEqual([true, false, false]);

  page.rules?.newWindow("https://example.org/");
  page.rules?.newWindow("file:///etc/passwd");
  const opened = shell.calls.filter(({ name }) => name === "openAddress");
  // The file address must not reach the system. If the page had no rules, the optional calls above
  // would do nothing and this list would be empty.
  expect(opened.map(({ values }) => values)).toEqual([["https://example.org/"]]);
});

test("whoever follows a link on a system without a browser is told", async () => {
  const { shell, current } = openWindow();
  vi.spyOn(shell.system, "openAddress").mockResolvedValue(false);
  current().page.rules?.newWindow("https://example.org/");
  // The message follows a promise. With fake timers, vi.waitFor advances them itself between its
  // checks.
  await vi.waitFor(() => expect(shell.calls.map(({ name }) => name)).toContain("message"));
});

test("one crash of the page is an accident; a second soon after is not", () => {
  const { current, onStuck } = openWindow();
  const { page } = current();
  page.happen("rendererGone", { reason: "crashed" });
  expect(onStuck).not.toHaveBeenCalled();
  vi.advanceTimersByTime(2000);
  page.happen("rendererGone", { reason: "crashed" });
  expect(onStuck).toHaveBeenLastCalledWith(true);
});

test("a closed window opens again where it stood", () => {
  const { main, current } = openWindow();
  // Above the minimum of 940 by 600, so reading the bounds back doesn't change them.
  const bounds = { x: 20, y: 30, width: 1000, height: 700 };
  current().setBounds(bounds);
  current().close();
  expect(JSON.parse(readFileSync(join(root, "window-bounds.json"), "utf8"))).toEqual(bounds);
  main.activateApp();
  expect(current().options.bounds).toEqual(bounds);
});

test("whoever asks for a window while the last one goes gets another one", () => {
  const { main, current, onClosed, shell } = openWindow();
  const last = current();
  // The two events of closing are sent one by one, so that activateApp() falls between them. The
  // end of the old window must then not be reported as the end of the last one.
  last.happen("close");
  main.activateApp();
  last.happen("closed");
  expect([shell.windows().length, onClosed.mock.calls.length]).toEqual([1, 0]);
});
