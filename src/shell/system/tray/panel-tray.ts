/*
 * Shows the tray icon through the desktop's StatusNotifier protocol on D-Bus. The icon and its
 * menu are objects that exist at once, so a change made before the bus is connected is simply part
 * of what the panel reads later. Once connected, they are exported under a service name, which is
 * then registered with the watcher. Whether the icon counts as shown depends on that registration
 * and is decided anew when the watcher's name changes hands.
 */
import * as dbus from "@jellybrick/dbus-next";
import type { Tray, TrayImage, TrayOptions } from "../../contract.ts";
import { type Bus, DESKTOP_BUS, restoreMembers } from "../bus.ts";
import { PanelMenu } from "./panel-menu.ts";
import type { StatusTray } from "./tray.ts";

const WATCHER = "org.kde.StatusNotifierWatcher";
const PATH = "/StatusNotifierItem";
const MENU_PATH = "/StatusNotifierItem/Menu";

type Pixmap = [width: number, height: number, pixels: Buffer];

/** An icon in the desktop's panel. If the desktop shows none, the methods do nothing. */
export function panelTray(bus: Promise<Bus | undefined>, name: string, options: TrayOptions): StatusTray {
  const item = new StatusItem(name, options);
  const menu = new PanelMenu(options.menu);
  let disposed = false;
  let isTaken = false;
  const shown = bus.then(async (found) => {
    // Disposal may come before the connection, and then nothing is exported.
    if (!found || disposed) return undefined;
    const service = `org.kde.StatusNotifierItem-${process.pid}-1`;
    // Both objects are exported before the service is registered, because the panel may read them
    // as soon as it knows the name.
    found.messages.export(MENU_PATH, menu);
    found.messages.export(PATH, item);
    await found.messages.requestName(service);
    const register = async () => {
      const method = `${WATCHER}.RegisterStatusNotifierItem`;
      await found.call(WATCHER, "/StatusNotifierWatcher", method, "s", [service]);
      isTaken = true;
    };
    // The panel may start after the application, or restart.
    await found.onSignal({ interface: DESKTOP_BUS, member: "NameOwnerChanged" }, ([changed, , owner]) => {
      // The signal arrives for other names too. The new owner is empty when the watcher has gone,
      // and then there is nobody to register with.
      if (changed !== WATCHER) return;
      isTaken = false;
      if (owner) register().catch(() => {});
    });
    // This comes after the subscription, so a watcher that starts in between is not missed. A
    // failure is ignored, since the signal brings another chance.
    await register().catch(() => {});
    return { bus: found, service };
  });
  shown.catch((error: Error) => console.error("[shell] the tray icon could not be shown:", error.message));
  return {
    isShown: () => isTaken && !disposed,
    set(change) {
      item.change(change);
      if (change.menu) menu.change(change.menu);
    },
    async dispose() {
      disposed = true;
      // Waits for a setup that is still under way, so that whatever it exported is withdrawn. If
      // it failed or found no bus, there is nothing to undo.
      const { bus: found, service } = (await shown.catch(() => undefined)) ?? {};
      if (!found || !service) return;
      found.messages.unexport(PATH);
      found.messages.unexport(MENU_PATH);
      await found.messages.releaseName(service).catch(() => {});
    },
  };
}

class StatusItem extends dbus.interface.Interface {
  Category = "ApplicationStatus";
  Id: string;
  Title: string;
  Status = "Active";
  IconName = "";
  IconPixmap: Pixmap[];
  ToolTip: [icon: string, pixmap: Pixmap[], title: string, text: string];
  ItemIsMenu = false;
  Menu = MENU_PATH;
  readonly #clicked: TrayOptions["clicked"];
  #icon: TrayImage;

  constructor(name: string, { icon, tooltip, clicked }: TrayOptions) {
    super("org.kde.StatusNotifierItem");
    restoreMembers(this);
    this.Id = name;
    this.Title = name;
    this.IconPixmap = [pixmap(icon)];
    this.ToolTip = ["", [], tooltip, ""];
    this.#clicked = clicked;
    this.#icon = icon;
  }

  /**
   * A part that is left out defaults to its present value and so counts as unchanged. Icons are
   * compared by identity, not by their pixels. The property is set before its signal, because the
   * signal carries no value and the panel reads the property again.
   */
  change({ icon = this.#icon, tooltip = this.ToolTip[2] }: Parameters<Tray["set"]>[0]): void {
    if (icon !== this.#icon) {
      this.#icon = icon;
      this.IconPixmap = [pixmap(icon)];
      this.NewIcon();
    }
    if (tooltip !== this.ToolTip[2]) {
      this.ToolTip = ["", [], tooltip, ""];
      this.NewToolTip();
    }
  }

  Activate(x: number, y: number): void {
    // Some desktops don't tell the icon's position.
    const size = x || y ? 1 : 0;
    // A click at 1200, 4 is passed on with a size of 1 by 1, while 0, 0 gets size 0, which marks
    // the position as unknown.
    this.#clicked({ x, y, width: size, height: size });
  }

  SecondaryActivate(x: number, y: number): void {
    this.Activate(x, y);
  }

  ContextMenu(): void {}

  Scroll(): void {}

  NewIcon(): void {}

  NewToolTip(): void {}
}

StatusItem.configureMembers({
  properties: {
    Category: { signature: "s", access: "read" },
    Id: { signature: "s", access: "read" },
    Title: { signature: "s", access: "read" },
    Status: { signature: "s", access: "read" },
    IconName: { signature: "s", access: "read" },
    IconPixmap: { signature: "a(iiay)", access: "read" },
    ToolTip: { signature: "(sa(iiay)ss)", access: "read" },
    ItemIsMenu: { signature: "b", access: "read" },
    Menu: { signature: "o", access: "read" },
  },
  methods: {
    Activate: { inSignature: "ii" },
    SecondaryActivate: { inSignature: "ii" },
    ContextMenu: { inSignature: "ii" },
    Scroll: { inSignature: "is" },
  },
  signals: { NewIcon: {}, NewToolTip: {} },
});

/** Black pixels with the image's transparency, as alpha, red, green, blue. */
function pixmap({ size, scale, alpha }: TrayImage): Pixmap {
  const side = size * scale;
  const pixels = Buffer.alloc(side * side * 4);
  // The buffer starts as zeros, so the colours are already black and just the first byte of each
  // pixel is filled. An icon of size 22 at scale 2 has a side of 44 and takes 7744 bytes; its
  // pixel 3 has its alpha at byte 12.
  for (let place = 0; place < alpha.length; place++) pixels[place * 4] = alpha[place] ?? 0;
  return [side, side, pixels];
}
