/*
 * Checks the menus of the bar and of the page against a fake shell, which records each popup
 * instead of drawing it. `build` makes a new shell, window and set of menus for each call, so one
 * test can compare platforms or logins. Items are then found by their English labels, which is why
 * the language is set before each test.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { setLanguage } from "../../shared/language/ui-language.ts";
import type { MenuAction, MenuItem, Submenu } from "../../shell/contract.ts";
import { createFakeShell } from "../../shell/fake-shell.ts";
import { applicationMenu, showApplicationMenu } from "./application-menu.ts";
import { showContextMenu } from "./context-menu.ts";

beforeEach(() => setLanguage("en"));

function build(
  options: { signedIn?: boolean; platform?: NodeJS.Platform; overrides?: Record<string, string> } = {},
) {
  const shell = createFakeShell();
  const window = shell.openWindow({ url: "", bridge: "", bounds: { width: 1, height: 1 } });
  const send = vi.fn();
  const menus = applicationMenu({
    shell,
    send,
    // Both conditions follow the one option, and leaving it out means signed in.
    isOnboarded: () => options.signedIn !== false,
    isSignedIn: () => options.signedIn !== false,
    shortcutOverrides: () => options.overrides ?? {},
    platform: options.platform ?? "linux",
  });
  const item = (label: string) => actionsOf(menus).find((action) => action.label === label);
  return { shell, window, send, menus, item };
}

/**
 * Submenus are opened up and separators dropped, so `item` finds an action at any depth, the first
 * one where labels repeat.
 */
const actionsOf = (items: MenuItem[]): MenuAction[] =>
  items.flatMap((item) => {
    if (item.kind === "separator") return [];
    return item.kind === "submenu" ? actionsOf(item.items) : [item];
  });

const labels = (menus: Submenu[]) => menus.map(({ label }) => label);

test("the bar ends the program from where the platform expects it", () => {
  const { menus } = build();
  expect(labels(menus)).toEqual(["File", "Edit", "View", "Navigate", "Help"]);
  expect(menus[0]?.items.at(-1)).toMatchObject({ id: "quit" });
  const mac = build({ platform: "darwin" }).menus;
  // macOS has one more menu in front, which is left out of the comparison; File is therefore at
  // index 1 below.
  expect(labels(mac).slice(1)).toEqual(["File", "Edit", "View", "Navigate", "Window", "Help"]);
  expect(mac[1]?.items.at(-1)).toMatchObject({ label: "Log out" });
});

test("items of the workbench ask its page, once somebody is signed in", () => {
  const { item, send } = build();
  item("Next pane")?.run?.();
  expect(send).toHaveBeenCalledWith({ kind: "cyclePane", forward: true });
  const without = build({ signedIn: false });
  expect([without.item("Open folder")?.enabled, without.item("Close")?.enabled]).toEqual([false, undefined]);
});

test("keys are shown as they are set, and belong to the page but for one", () => {
  const { item } = build({
    overrides: { palette: "CmdOrCtrl+Shift+K", sidebar: "", terminal: "CmdOrCtrl+C" },
  });
  expect(item("Search actions…")).toMatchObject({ keys: "CmdOrCtrl+Shift+K" });
  expect(item("Search actions…")?.claimsKeys).toBeUndefined();
  expect(item("Toggle Sidebar")?.keys).toBeUndefined();
  // The override `CmdOrCtrl+C` does not take hold here: the item shows another key.
  expect(item("Terminal")?.keys).toBe("CmdOrCtrl+`");
  expect(item("Open folder")).toMatchObject({ keys: "CmdOrCtrl+O", claimsKeys: true });
});

test("the page opens a menu of the bar by its name, and nothing else", () => {
  const { shell, window, menus } = build({ platform: "darwin" });
  // The bar has a menu labelled Window on macOS, yet this name opens none; of the three calls only
  // `view` may leave a popup.
  for (const menu of ["window", undefined, "view"]) {
    showApplicationMenu(shell, menus, window, { menu, x: 10.6, y: "left" });
  }
  const view = menus.find(({ id }) => id === "view")?.items;
  // The position is made whole: 10.6 becomes 11, and "left", which is no number, becomes 0.
  expect(shell.popups.map(({ at, items }) => [at, items])).toEqual([[{ x: 11, y: 0 }, view]]);
});

test("a menu that the page describes answers the picked item", async () => {
  const { shell, window } = build();
  const inside = (...items: object[]) => ({ kind: "submenu", label: "More", items });
  const items = [
    { id: "wrap", label: "Wrap", checked: true, enabled: "no" },
    { id: "off", label: "Off", enabled: false, appIcon: "zed" },
    { label: "No id" },
    inside({ id: "", label: "x" }),
    inside(inside(inside({ id: "deep", label: "Deep" }))),
    { kind: "separator" },
    ...Array(70).fill({ id: "same", label: "Same" }),
  ];
  const icons = { iconOf: (id: string) => (id === "zed" ? "data:zed" : undefined) };
  // Not awaited yet, since the answer comes only with the pick further down.
  const picked = showContextMenu(shell, window, { items }, icons);
  const [popup] = shell.popups;
  // Of the 76 entries the first 64 count: six different ones and 58 of the repeated one. The entry
  // without an id and both submenus drop out, which leaves 3 + 58 = 61. Only a real `false`
  // disables an item, so "no" leaves it enabled.
  expect(popup?.items.slice(0, 4)).toEqual([
    { id: "wrap", label: "Wrap   ✓", enabled: true },
    { id: "off", label: "Off", enabled: false, icon: "data:zed" },
    { kind: "separator" },
    { id: "same", label: "Same", enabled: true },
  ]);
  // The first 64 entries without the three invalid ones.
  expect(popup?.items).toHaveLength(61);
  popup?.pick("off");
  expect(await picked).toBe("off");
  // With no valid entry there is nothing to pick, and the answer comes at once.
  expect(await showContextMenu(shell, window, { items: [{}] }, icons)).toBeNull();
});
