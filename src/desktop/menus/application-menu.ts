/*
 * Builds the menu bar as plain data and opens single menus of it at the bar that the page draws.
 * Labels, keys and enabled states are read while the menus are built, so a change in sign-in,
 * language or shortcuts needs a new call. The window to act on is looked up only when an item
 * runs. The opened menus are found by id in the list that the caller passes in.
 */
import { ShellCopy } from "../../shared/activity-texts/shell-copy.ts";
import { productName } from "../../shared/brand/brand-record.ts";
import { t } from "../../shared/language/ui-language.ts";
import { type ShellIntent, TABS } from "../../shared/shortcuts/shell-intent.ts";
import { paneLayoutLabel, shellChord, tabLabel } from "../../shared/shortcuts/shortcuts.ts";
import { asArray, asRecord } from "../../shared/text/json-values.ts";
import type { EditAction, MenuAction, MenuItem, Shell, ShellWindow, Submenu } from "../../shell/contract.ts";

/**
 * The page can open these menus alone. The application and window menus of macOS have no id and
 * can't be asked for.
 */
const TOP_LEVEL_IDS = ["file", "edit", "view", "navigate", "help"];
const SEPARATOR: MenuItem = { kind: "separator" };

interface MenuHost {
  shell: Shell;
  send(intent: ShellIntent): void;
  /** Whether any model can be used, so that the other items make sense. */
  isOnboarded(): boolean;
  /** Whether there is an account to sign out of. */
  isSignedIn(): boolean;
  /**
   * Passed to shellChord for the bound items; items with literal keys ignore it.
   */
  shortcutOverrides(): Record<string, string>;
  platform?: NodeJS.Platform;
}

/** Builds the menu bar. The application's own items send intents to the page; standard ones act by themselves. */
export function applicationMenu(host: MenuHost): Submenu[] {
  const { shell, platform = process.platform } = host;
  const enabled = host.isOnboarded();
  const overrides = host.shortcutOverrides();

  // The id is the intent as JSON, such as {"kind":"newSession"}, so items that differ only in a
  // detail, like the pane counts, still have ids of their own. Without keys the property is left
  // out altogether.
  const intent = (label: string, wanted: ShellIntent, keys?: string | null): MenuAction => ({
    id: JSON.stringify(wanted),
    label,
    enabled,
    ...(keys && { keys }),
    run: () => host.send(wanted),
  });
  // The keys come from the binding and the overrides, and may be missing. A backquote in them
  // gives way to the key that the shell names as the one beside 1.
  const bound = (label: string, wanted: ShellIntent, binding: string) =>
    intent(label, wanted, shellChord(binding, overrides)?.replace("`", shell.keyBesideOne));
  // For items that act on a window without asking the page. They don't depend on isOnboarded, and
  // their keys are marked as claimed.
  const standard = (
    id: string,
    label: string,
    keys: string | undefined,
    act: (window: ShellWindow) => void,
  ): MenuItem => ({
    id,
    label,
    ...(keys && { keys, claimsKeys: true }),
    // Looked up at the time of the click, as the focus may have changed since the menu was built.
    // With no window open, nothing happens.
    run: () => {
      const window = focusedWindow(shell);
      if (window) act(window);
    },
  });
  const edit = (action: EditAction, label: string, keys?: string): MenuItem => ({
    // The engine handles their keys itself.
    id: action,
    label,
    ...(keys && { keys }),
    run: () => focusedWindow(shell)?.page.edit(action),
  });
  const quit: MenuItem = {
    id: "quit",
    label: t("Sair", "Quit"),
    keys: "CmdOrCtrl+Q",
    claimsKeys: true,
    // Quitting goes ahead only once mayQuit has resolved to true.
    run: async () => (await shell.mayQuit()) && shell.quit(),
  };
  const speak = (isWanted: boolean) => (window: ShellWindow) => window.page.speak(isWanted);
  const speech: Submenu = {
    kind: "submenu",
    label: ShellCopy.menuSpeech(),
    items: [
      standard("startSpeaking", ShellCopy.menuStartSpeaking(), undefined, speak(true)),
      standard("stopSpeaking", ShellCopy.menuStopSpeaking(), undefined, speak(false)),
    ],
  };
  const menu = (id: string, label: string, items: MenuItem[]): Submenu => ({
    kind: "submenu",
    id,
    label,
    items,
  });

  // Signing out replaces the shared enabled state with its own, so it works for someone who is
  // signed in but can't use a model yet. Quit is in this menu except on macOS, where the
  // application menu holds it.
  const file = menu("file", ShellCopy.menuFile(), [
    intent(ShellCopy.menuNewChat(), { kind: "newConversation" }),
    intent(ShellCopy.menuNewSession(), { kind: "newSession" }),
    SEPARATOR,
    { ...intent(ShellCopy.menuOpenFolder(), { kind: "chooseFolder" }, "CmdOrCtrl+O"), claimsKeys: true },
    SEPARATOR,
    standard("close", ShellCopy.menuCloseWindow(), "CmdOrCtrl+W", async (window) => {
      // The window can refuse to close, so it is asked first and the answer awaited.
      if (await window.mayClose()) window.close();
    }),
    SEPARATOR,
    { ...intent(ShellCopy.menuSignOut(), { kind: "signOut" }), enabled: host.isSignedIn() },
    ...(platform === "darwin" ? [] : [quit]),
  ]);

  const editing = menu("edit", ShellCopy.menuEdit(), [
    edit("undo", ShellCopy.menuUndo(), "CmdOrCtrl+Z"),
    edit("redo", ShellCopy.menuRedo(), "CmdOrCtrl+Shift+Z"),
    SEPARATOR,
    edit("cut", ShellCopy.menuCut(), "CmdOrCtrl+X"),
    edit("copy", ShellCopy.menuCopy(), "CmdOrCtrl+C"),
    edit("paste", ShellCopy.menuPaste(), "CmdOrCtrl+V"),
    edit("pasteAndMatchStyle", ShellCopy.menuPasteAndMatchStyle(), "CmdOrCtrl+Shift+V"),
    edit("delete", ShellCopy.menuDeleteText()),
    edit("selectAll", ShellCopy.menuSelectAll(), "CmdOrCtrl+A"),
    // Other systems have no speech output in the engine.
    ...(platform === "darwin" || platform === "win32" ? [SEPARATOR, speech] : []),
  ]);

  // The bound items follow the person's shortcut overrides. Find, zoom and full screen have fixed
  // keys.
  const view = menu("view", ShellCopy.menuView(), [
    bound(ShellCopy.menuToggleSidebar(), { kind: "toggleSidebar" }, "sidebar"),
    bound(ShellCopy.terminal(), { kind: "terminal" }, "terminal"),
    intent(ShellCopy.menuToggleBrowser(), { kind: "toggleBrowser" }),
    SEPARATOR,
    intent(ShellCopy.menuFind(), { kind: "find" }, "CmdOrCtrl+F"),
    SEPARATOR,
    standard("zoomIn", ShellCopy.menuZoomIn(), "CmdOrCtrl+=", (window) => window.page.zoom("in")),
    standard("zoomOut", ShellCopy.menuZoomOut(), "CmdOrCtrl+-", (window) => window.page.zoom("out")),
    standard("zoomReset", ShellCopy.menuActualSize(), "CmdOrCtrl+0", (window) => window.page.zoom("reset")),
    SEPARATOR,
    standard(
      "fullScreen",
      ShellCopy.menuFullScreen(),
      platform === "darwin" ? "Ctrl+Cmd+F" : "F11",
      (window) => (window.fullScreen ? window.leaveFullScreen() : window.enterFullScreen()),
    ),
  ]);

  const navigate = menu("navigate", ShellCopy.menuNavigate(), [
    ...TABS.map((tab) => bound(tabLabel(tab), { kind: "tab", tab }, `tab.${tab}`)),
    SEPARATOR,
    bound(ShellCopy.historyBack(), { kind: "historyBack" }, "historyBack"),
    bound(ShellCopy.historyForward(), { kind: "historyForward" }, "historyForward"),
    intent(ShellCopy.menuPreviousChat(), { kind: "stepThread", forward: false }),
    intent(ShellCopy.menuNextChat(), { kind: "stepThread", forward: true }),
    SEPARATOR,
    bound(ShellCopy.searchActions(), { kind: "palette" }, "palette"),
    SEPARATOR,
    bound(ShellCopy.menuNextPane(), { kind: "cyclePane", forward: true }, "nextPane"),
    bound(ShellCopy.menuPreviousPane(), { kind: "cyclePane", forward: false }, "previousPane"),
    bound(ShellCopy.menuClosePane(), { kind: "closePane" }, "closePane"),
    SEPARATOR,
    {
      kind: "submenu",
      label: ShellCopy.panes(),
      items: [1, 2, 3, 4].map((count) => intent(paneLayoutLabel(count), { kind: "paneCount", count })),
    },
  ]);

  const help = menu("help", ShellCopy.menuHelp(), [
    bound(ShellCopy.shortcutsItem(), { kind: "shortcuts" }, "shortcuts"),
  ]);

  // macOS gets two more menus: the application's own at the front and the window menu before help.
  if (platform !== "darwin") return [file, editing, view, navigate, help];
  const application: Submenu = { kind: "submenu", label: productName(), items: [quit] };
  const window: Submenu = {
    kind: "submenu",
    label: ShellCopy.menuWindow(),
    items: [standard("minimize", t("Minimizar", "Minimize"), "Cmd+M", (focused) => focused.minimize())],
  };
  return [application, file, editing, view, navigate, window, help];
}

/** Opens one of the menus at the page's own menu bar. */
export function showApplicationMenu(shell: Shell, menus: Submenu[], window: ShellWindow, raw: unknown): void {
  // The request comes from the page as unknown data, so each field is checked before it is used.
  const params = asRecord(raw) ?? {};
  const { x, y } = menuPoint(params);
  // Places of the names in the page's bar. Entries without numeric edges are dropped; the menu
  // value stays unchecked, because it is only ever compared with ids.
  const names = (asArray(params.bar) ?? []).flatMap((name) => {
    const { menu, left, right } = asRecord(name) ?? {};
    return typeof left === "number" && typeof right === "number" ? [{ menu, left, right }] : [];
  });
  // Opens a menu and hands the popup a way to go on to its neighbours: go calls open again with
  // the id and left edge of another name. All of them open at the same y.
  const open = (id: unknown, left: number) => {
    // The check for undefined keeps a request without an id from matching a menu that has none.
    const menu = menus.find((one) => one.id !== undefined && one.id === id && TOP_LEVEL_IDS.includes(one.id));
    const current = names.findIndex((name) => name.menu === id);
    // A left edge of 48.6 opens the menu at 49. An index outside the list gives no id, so nothing
    // opens.
    const go = (name: number) => open(names[name]?.menu, Math.round(names[name]?.left ?? left));
    // If the page sent no place for this menu, it opens alone, without a bar to move along.
    const bar = current < 0 ? undefined : { names, current, go };
    if (menu) void shell.menus.popup(window, menu.items, { x: left, y }, bar);
  };
  open(params.menu, x);
}

/**
 * Coordinates from the page become whole numbers, and whatever isn't a finite number becomes 0: x
 * 12.6 and y "5" give 13 and 0. The context menu uses this too.
 */
export function menuPoint({ x, y }: Record<string, unknown>) {
  const whole = (value: unknown) => (Number.isFinite(value) ? Math.round(value as number) : 0);
  return { x: whole(x), y: whole(y) };
}

/**
 * Falls back to the first window when none has the focus; undefined when there is none at all.
 */
function focusedWindow(shell: Shell): ShellWindow | undefined {
  const windows = shell.windows();
  return windows.find((window) => window.focused) ?? windows[0];
}
