import type { Subsystem } from "../../host/bridge/subsystem.ts";
import { t } from "../../shared/language/ui-language.ts";
import { menuBarLabel, menuBarSymbol } from "../../shared/shell-texts/activity-lines.ts";
import { ShellCopy } from "../../shared/shell-texts/shell-copy.ts";
import type { MenuItem, Rect, ShellWindow, Size, TrayImage } from "../../shell/contract.ts";
import type { Desktop } from "../desktop.ts";
import { NOWHERE, panelPlace } from "./panel-place.ts";
import { trayImage } from "./tray-glyphs.ts";

const PANEL = { width: 306, height: 420 };
/** A click on the icon takes the keyboard from the open panel first, which hides it. */
const SAME_CLICK_MS = 300;

/** The icon that shows from afar how the agents are, and the small window behind it. */
export function menuBar(
  { shell, surface, panelPage, mainWindow }: Pick<Desktop, "shell" | "surface" | "panelPage" | "mainWindow">,
  platform = process.platform,
): Subsystem {
  let panel: ShellWindow | undefined;
  /** Where the panel was asked for last. */
  let icon: Rect = NOWHERE;
  let hiddenAt = Number.NEGATIVE_INFINITY;
  const openPanel = () => {
    const window = shell.openWindow({
      ...{ url: `${shell.home}#menubar`, bridge: panelPage.bridgeScript },
      ...{ bounds: PANEL, kind: "panel", visible: false },
    });
    panelPage.guard(window.page);
    window.page.on("loadFailed", ({ mainFrame, description }) => {
      if (mainFrame) console.error("[desktop] could not load the menu bar panel:", description);
    });
    window.on("blur", () => window.hide());
    // By the chord for closing a window: the next click on the icon opens another one.
    window.on("closed", () => {
      panel = undefined;
    });
    window.on("hide", () => {
      hiddenAt = Date.now();
      // Its page is gone, and can't say so itself.
      surface.watch(window.page, false, 0);
      surface.markAllSeen();
    });
    return window;
  };
  const place = (window: ShellWindow, { width, height }: Size) =>
    window.setBounds({ height, ...panelPlace(icon, { width, height }, shell.workAreas()) });
  const toggle = (at: Rect) => {
    if (panel?.visible) {
      panel.hide();
      return;
    }
    if (Date.now() - hiddenAt < SAME_CLICK_MS) return;
    panel ??= openPanel();
    icon = at;
    place(panel, panel.bounds);
    panel.show(false);
  };

  const images = new Map<string, TrayImage>();
  const look = () => {
    const snapshot = surface.snapshot();
    const symbol = menuBarSymbol(snapshot);
    const image = images.get(symbol) ?? trayImage(symbol);
    images.set(symbol, image);
    return { icon: image, tooltip: menuBarLabel(snapshot), menu: menu() };
  };
  const menu = (): MenuItem[] => [
    {
      id: "panel",
      label: ShellCopy.menuBarShowPanel(),
      run: () => toggle(NOWHERE),
    },
    { kind: "separator" },
    { id: "open", label: ShellCopy.menuBarOpenApp(), run: () => surface.activateApp() },
    { kind: "separator" },
    { id: "quit", label: t("Sair", "Quit"), run: () => shell.quit() },
  ];
  const tray = shell.createTray({
    ...look(),
    clicked: toggle,
    // Nothing else would lead back to an application without a window.
    lost() {
      if (!mainWindow()) surface.activateApp();
    },
  });
  const stopLooking = surface.onChange(() => tray.set(look()));

  return {
    requests: {
      "app/shell/panelHeight": ({ height }, page) => {
        const wanted = typeof height === "number" ? Math.ceil(height) : 0;
        if (page === panel?.page && wanted > 0 && wanted !== panel.bounds.height) {
          // Above a bar at the foot of the screen it is the panel's foot that stays.
          place(panel, { width: panel.bounds.width, height: wanted });
        }
        return {};
      },
    },
    // There an application ends when it is told to, not with its windows; the icon leads back to one.
    keepsAlive: () => platform === "darwin" && shell.hasTrayIcon(),
    dispose() {
      stopLooking();
      panel?.close();
      tray.dispose();
    },
  };
}
