import type { Subsystem } from "../../host/bridge/subsystem.ts";
import { menuBarLabel, menuBarSymbol } from "../../shared/activity-texts/activity-lines.ts";
import { ShellCopy } from "../../shared/activity-texts/shell-copy.ts";
import { t } from "../../shared/language/ui-language.ts";
import { asNumber } from "../../shared/text/json-values.ts";
import type { MenuItem, Rect, ShellWindow, Size, TrayImage } from "../../shell/contract.ts";
import type { Desktop } from "../desktop.ts";
import { NOWHERE, panelPlace } from "./panel-place.ts";
import { trayImage } from "./tray-glyphs.ts";

const PANEL = { width: 306, height: 420 };
/**
 * A click on the icon first takes the focus from the open panel, which closes it; a click within this time must not
 * open it again.
 */
const SAME_CLICK_MS = 300;

/** The tray icon that shows the agents' state, and the small window that it opens. */
export function menuBar(
  { shell, surface, panelPage, mainWindow }: Pick<Desktop, "shell" | "surface" | "panelPage" | "mainWindow">,
  platform = process.platform,
): Subsystem {
  let panel: ShellWindow | undefined;
  /** The icon's position at the last click. */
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
    // Closed with a key combination: the next click on the icon creates a new panel.
    window.on("closed", () => {
      panel = undefined;
    });
    window.on("hide", () => {
      hiddenAt = Date.now();
      // The closed page can't unsubscribe itself.
      surface.watch(window.page, false, 0);
      surface.markAllSeen();
    });
    return window;
  };
  const place = (window: ShellWindow, size: Size) =>
    window.setBounds({ ...size, ...panelPlace(icon, size, shell.workAreas()) });
  const toggle = (at: Rect) => {
    if (panel?.visible) {
      panel.hide();
      return;
    }
    if (Date.now() - hiddenAt < SAME_CLICK_MS) return;
    panel ??= openPanel();
    icon = at;
    const { width, height } = panel.bounds;
    place(panel, { width, height });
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
    { id: "quit", label: t("Sair", "Quit"), run: async () => (await shell.mayQuit()) && shell.quit() },
  ];
  const tray = shell.createTray({
    ...look(),
    clicked: toggle,
    // Without the icon, nothing could open an application without a window.
    lost() {
      if (!mainWindow()) surface.activateApp();
    },
  });
  const stopLooking = surface.onChange(() => tray.set(look()));

  return {
    requests: {
      "app/shell/panelHeight": (params, page) => {
        const [height, pageWidth] = [asNumber(params.height) ?? 0, asNumber(params.pageWidth) ?? 0];
        if (page !== panel?.page || height <= 0 || pageWidth <= 0) return {};
        const { bounds, contentSize } = panel;
        // Rounded, since the page's width is a whole number and the panel must not change with each news.
        const zoom = Math.round((contentSize.width / pageWidth) * 100) / 100;
        const edges = bounds.height - contentSize.height;
        const size = { width: Math.round(PANEL.width * zoom), height: Math.ceil(height * zoom) + edges };
        // Above a bar at the bottom of the screen, the panel's lower edge stays in place.
        if (size.width !== bounds.width || size.height !== bounds.height) place(panel, size);
        return {};
      },
    },
    // On macOS an application stays open without windows, and the icon opens one again.
    keepsAlive: () => platform === "darwin" && shell.hasTrayIcon(),
    dispose() {
      stopLooking();
      panel?.close();
      tray.dispose();
    },
  };
}
