import type { Subsystem } from "../../host/bridge/subsystem.ts";
import { t } from "../../shared/language/ui-language.ts";
import { menuBarLabel, menuBarSymbol } from "../../shared/shell-texts/activity-lines.ts";
import { ShellCopy } from "../../shared/shell-texts/shell-copy.ts";
import type { MenuItem, Rect, ShellWindow, TrayImage } from "../../shell/contract.ts";
import type { Desktop } from "../desktop.ts";
import { panelPlace } from "./panel-place.ts";
import { trayImage } from "./tray-glyphs.ts";

const PANEL = { width: 306, height: 420 };
/** A click on the icon takes the keyboard from the open panel first, which hides it. */
const SAME_CLICK_MS = 300;

/** The icon that shows from afar how the agents are, and the small window behind it. */
export function menuBar(
  { shell, surface, panelPage }: Pick<Desktop, "shell" | "surface" | "panelPage">,
  platform = process.platform,
): Subsystem {
  let panel: ShellWindow | undefined;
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
  const toggle = (icon: Rect) => {
    if (panel?.visible) {
      panel.hide();
      return;
    }
    if (Date.now() - hiddenAt < SAME_CLICK_MS) return;
    panel ??= openPanel();
    panel.setBounds(panelPlace(icon, panel.bounds, shell.workAreas()));
    panel.show(false);
  };

  const images = new Map<string, TrayImage>();
  const look = () => {
    const snapshot = surface.snapshot();
    const symbol = menuBarSymbol(snapshot);
    const icon = images.get(symbol) ?? trayImage(symbol);
    images.set(symbol, icon);
    return { icon, tooltip: menuBarLabel(snapshot), menu: menu() };
  };
  const menu = (): MenuItem[] => [
    {
      id: "panel",
      label: ShellCopy.menuBarShowPanel(),
      run: () => toggle({ x: 0, y: 0, width: 0, height: 0 }),
    },
    { kind: "separator" },
    { id: "open", label: ShellCopy.menuBarOpenApp(), run: () => surface.activateApp() },
    { kind: "separator" },
    { id: "quit", label: t("Sair", "Quit"), run: () => shell.quit() },
  ];
  const tray = shell.createTray({ ...look(), clicked: toggle });
  const stopLooking = surface.onChange(() => tray.set(look()));

  return {
    requests: {
      "app/shell/panelHeight": ({ height }, page) => {
        const wanted = typeof height === "number" ? Math.ceil(height) : 0;
        if (page === panel?.page && wanted > 0 && wanted !== panel.bounds.height) {
          panel.setBounds({ height: wanted });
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
