/*
 * Checks the tray icon, its menu and its panel against a fake shell, without a real desktop. The
 * start helper wires up one subsystem with a running session; the tests then feed it status
 * events, click the fake tray and look at the windows that result. Time is faked, because a click
 * soon after the panel lost the focus is treated differently from a later one. The panel's placing
 * and the drawn glyphs are tested directly.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setLanguage } from "../../shared/language/ui-language.ts";
import type { SessionMeta } from "../../shared/protocol/agent-events.ts";
import type { MenuAction, ShellWindow } from "../../shell/contract.ts";
import { createFakeShell } from "../../shell/fake-shell.ts";
import { DesktopSurfaces } from "../activity/surfaces.ts";
import { menuBar } from "./menu-bar.ts";
import { panelPlace } from "./panel-place.ts";
import { trayImage } from "./tray-glyphs.ts";

beforeEach(() => {
  // The language is set anew for each test, since the labels are compared in English and one test
  // changes it.
  vi.useFakeTimers();
  setLanguage("en");
});
afterEach(() => vi.useRealTimers());

/**
 * The area begins below a bar of 28 and ends at 28 + 1052 = 1080.
 */
const HD = { x: 0, y: 28, width: 1920, height: 1052 };
const SIZE = { width: 306, height: 420 };

// The panel is centred on the icon, kept 6 from the edges. For the icon at the foot, 900 + 12 -
// 153 = 759 and 1080 - 420 - 6 = 654. At the far right, centring would give 1749, so the limit
// 1920 - 306 - 6 = 1608 holds.
test.each([
  ["nowhere in particular", { x: 0, y: 0, width: 0, height: 0 }, { x: 1608, y: 34 }],
  ["at the far right of a bar at the top", { x: 1890, y: 0, width: 24, height: 28 }, { x: 1608, y: 34 }],
  ["in a bar at the foot", { x: 900, y: 1080, width: 24, height: 40 }, { x: 759, y: 654 }],
  ["under the pointer, in a bar at the foot", { x: 1700, y: 1100, width: 1, height: 1 }, { x: 1548, y: 654 }],
  ["on the other screen", { x: 2400, y: 0, width: 20, height: 24 }, { x: 2257, y: 30 }],
])("the panel opens beside an icon %s", (_, icon, place) => {
  expect(panelPlace(icon, SIZE, [HD, { x: 1920, y: 0, width: 1280, height: 720 }])).toEqual(place);
});

test("each state has a glyph of its own, with soft edges", () => {
  const { alpha, size, scale } = trayImage("checkmark.circle.fill", "linux");
  // The image has one alpha value for each pixel, row by row, 44 to a row.
  const at = (x: number, y: number, symbol: string) => trayImage(symbol, "linux").alpha[y * 44 + x];
  expect([alpha.length, size * scale]).toEqual([44 * 44, 44]);
  // The centre tells the glyphs apart: filled in the checkmark, open in the question mark. An
  // unknown symbol is drawn as a ring, lit at its top and empty in the middle and in the corner.
  expect([at(22, 22, "checkmark.circle.fill"), at(22, 22, "questionmark.circle.fill")]).toEqual([255, 0]);
  expect([at(22, 6, "other"), at(22, 22, "other"), at(0, 0, "other")]).toEqual([255, 0, 0]);
  expect(alpha.some((value) => value > 0 && value < 255)).toBe(true);
  // A circle has eight dashes and eight gaps.
  const dashes = Array.from({ length: 360 }, (_, degree) => {
    // Samples the middle of each degree along a circle of radius 16 around the centre, 22.
    const angle = ((degree + 0.5) * Math.PI) / 180;
    const point = (turn: number) => Math.floor(22 + turn * 16);
    return (at(point(Math.cos(angle)), point(Math.sin(angle)), "circle.dotted") ?? 0) > 127;
  });
  // Counts the places where a dash begins: lit, with an unlit one before. For place 0, at(-1)
  // wraps round to the last degree, so a dash across the start isn't counted twice.
  expect(dashes.filter((isLit, place) => isLit && !dashes.at(place - 1))).toHaveLength(8);
});

/**
 * The main window is opened in the fake shell first, which lets panel find the other one. The
 * subsystem itself is told of a main window only if the caller passes one.
 */
function start(platform: NodeJS.Platform = "linux", mainWindow?: ShellWindow) {
  const shell = createFakeShell();
  const main = shell.openWindow({ url: shell.home, bridge: "", bounds: { width: 1, height: 1 } });
  const windows = { activateApp: vi.fn(), isAppActive: () => false, sendIntent() {}, showUnseen() {} };
  const surface = new DesktopSurfaces({ windows });
  const guard = vi.fn();
  const panelPage = { bridgeScript: "bridge", guard };
  const subsystem = menuBar({ shell, surface, panelPage, mainWindow: () => mainWindow }, platform);
  const session = { id: "s1", title: "Fix", cwd: "/a", status: "running" } as SessionMeta;
  surface.ingest({ kind: "sessions-changed", sessions: [session] });
  const status = (status: "running" | "done") =>
    surface.ingest({ kind: "agent-event", key: "s1", event: { type: "status", status } });
  const [tray] = shell.trays;
  if (!tray) throw new Error("There is no tray.");
  const panel = () => shell.windows().find((window) => window !== main);
  return { shell, main, surface, subsystem, tray, panel, status, guard, windows };
}

test("the icon tells how the agents are, and its panel counts as having looked", () => {
  const { tray, status, panel, surface, guard } = start();
  status("running");
  expect(tray.tooltip).toMatch(/1 session running$/);
  status("done");
  expect(tray.tooltip).toMatch(/1 session to review$/);

  tray.options.clicked({ x: 1000, y: 0, width: 24, height: 24 });
  expect(panel()?.options).toMatchObject({ url: expect.stringMatching(/#menubar$/), bridge: "bridge" });
  expect(guard).toHaveBeenCalledWith(panel()?.page);
  // The icon ends at 24, and a gap of 6 puts the panel at 30.
  expect([panel()?.visible, panel()?.bounds.y]).toEqual([true, 30]);
  // Losing the focus hides the panel, and the finished session no longer counts as unseen.
  panel()?.happen("blur");
  expect([panel()?.visible, surface.snapshot().unseen]).toEqual([false, 0]);
  // The click on the icon has taken the focus from the panel before.
  tray.options.clicked({ x: 1000, y: 0, width: 24, height: 24 });
  expect(panel()?.visible).toBe(false);
  // After 400 ms the click is taken as a new one and opens the panel again.
  vi.advanceTimersByTime(400);
  tray.options.clicked({ x: 1000, y: 0, width: 24, height: 24 });
  expect(panel()?.visible).toBe(true);
  // A panel that was closed, not just hidden, is replaced by the next click.
  panel()?.close();
  vi.advanceTimersByTime(400);
  tray.options.clicked({ x: 1000, y: 0, width: 24, height: 24 });
  expect(panel()?.visible).toBe(true);
});

test("the icon and its menu speak the language that was chosen last", () => {
  const { tray, surface, status } = start();
  status("running");
  setLanguage("pt-BR");
  // The tray exists already, so it has to be told before its tooltip and menu change.
  surface.languageChanged();
  expect([tray.tooltip, tray.menu]).toEqual([
    expect.stringMatching(/sessão/),
    expect.arrayContaining([expect.objectContaining({ label: "Sair" })]),
  ]);
});

test.each([
  ["darwin", true],
  ["linux", false],
] as const)("on %s the icon alone keeps the application: %s", (platform, isKept) => {
  const { subsystem } = start(platform);
  expect(subsystem.keepsAlive?.()).toBe(isKept);
  subsystem.dispose?.();
  // Once disposed, the icon keeps the application on neither system.
  expect(subsystem.keepsAlive?.()).toBe(false);
});

test("an application without a window gets one when the icon is lost", () => {
  const { main, tray, windows } = start();
  start("linux", main).tray.options.lost?.();
  expect(windows.activateApp).not.toHaveBeenCalled();
  // This subsystem knows of no main window, so losing the icon would leave the person no way in.
  tray.options.lost?.();
  expect(windows.activateApp).toHaveBeenCalledTimes(1);
});

test("only the panel sets its height, and everything goes with the application", async () => {
  const { main, subsystem, tray, panel, windows } = start();
  // Separators have no run and are filtered out, which makes the indexes below count real items
  // only.
  const menu = tray.options.menu.filter((item): item is MenuAction => "run" in item);
  expect(menu.map(({ label }) => label)).toEqual(["Agent sessions", "Open VORQ Code", "Quit"]);
  menu[1]?.run?.();
  expect(windows.activateApp).toHaveBeenCalled();
  menu[0]?.run?.();
  // A page width of 306 equals the panel's own, so by default there is no zoom to make up for.
  const ask = (page: object, height: number, pageWidth = 306) =>
    subsystem.requests?.["app/shell/panelHeight"]?.({ height, pageWidth }, page, {});
  // A request from the main window's page is ignored, and the panel keeps its height of 420.
  ask(main.page, 100);
  expect(panel()?.bounds.height).toBe(420);
  // Heights are rounded up, here from 211.2 to 212, so that the content isn't cut off.
  ask(panel()?.page ?? {}, 211.2);
  expect(panel()?.bounds.height).toBe(212);
  panel()?.hide();
  vi.advanceTimersByTime(400);
  // Above an icon at the foot the panel's lower edge stays put as the height changes: 1040 - 6 -
  // 300 = 734.
  tray.options.clicked({ x: 1000, y: 1040, width: 24, height: 40 });
  ask(panel()?.page ?? {}, 300);
  expect(panel()?.bounds).toMatchObject({ y: 734, height: 300 });
  // The person has zoomed in to 125 %.
  ask(panel()?.page ?? {}, 300, 245);
  // 306 / 245 is about 1.249, which makes 382.2 by 374.7, each rounded up.
  expect(panel()?.bounds).toMatchObject({ width: 383, height: 375 });
  subsystem.dispose?.();
  // Disposing closes the panel's window and removes the icon.
  expect([panel(), tray.disposed]).toEqual([undefined, true]);
});
