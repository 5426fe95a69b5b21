/*
 * Joins the system's services in one object and picks the way to reach them by platform.
 * Connections to the message buses are made at first use and then shared through `#bus` by the
 * notifications, the tray, the badge, the power events and the search for a portal. One abort
 * signal stops the dialogs and notifications; `close` raises it before it closes the buses. Work
 * that needs a window looks for the front one at the moment of the call.
 */
import type { Shell, ShellWindow } from "../contract.ts";
import type { OverlaysOf } from "../menus/shell-menus.ts";
import type { Window } from "../windows/shell-window.ts";
import { showBadge } from "./badge.ts";
import { Bus, type BusKind } from "./bus.ts";
import { ShellDialogs } from "./dialogs.ts";
import { DesktopNotifications } from "./notifications.ts";
import { PageNotifications } from "./page-notifications.ts";
import { watchPower } from "./power.ts";
import { systemServices } from "./services.ts";
import { createTray, type StatusTray } from "./tray/tray.ts";

interface DesktopOptions {
  name: string;
  icon: string;
  /**
   * The shell passes its live set, so windows that open or close later are seen here.
   */
  windows: Iterable<Window>;
  overlaysOf: OverlaysOf;
  dark(): boolean;
  portuguese(): boolean;
  environment: NodeJS.ProcessEnv;
  headless: boolean;
}

type Services = Pick<
  Shell,
  "dialogs" | "system" | "notifications" | "createTray" | "hasTrayIcon" | "setBadge"
>;

/** The services of the system outside the browser: dialogs, notifications, tray, power events and others. */
export class DesktopServices implements Services {
  readonly dialogs: ShellDialogs;
  readonly system: Services["system"];
  readonly notifications: Services["notifications"];
  readonly #options: DesktopOptions;
  readonly #ending = new AbortController();
  /**
   * Holds promises, so two requests made while a connection is under way share it. A bus that
   * wasn't found is kept as undefined and not tried again.
   */
  readonly #buses = new Map<BusKind, Promise<Bus | undefined>>();
  readonly #trays = new Set<StatusTray>();
  #portal: Promise<boolean> | undefined;

  constructor(options: DesktopOptions) {
    const { name, icon, environment } = options;
    const ending = this.#ending.signal;
    const frontFrame = () => this.#frontWindow()?.frame;
    this.#options = options;
    this.dialogs = new ShellDialogs({
      ...options,
      frontWindow: () => this.#frontWindow(),
      hasPortal: () => {
        // The desktop is asked at the first need, and the answer is kept for as long as this
        // object lives.
        this.#portal ??= this.#findPortal();
        return this.#portal;
      },
      ending,
    });
    this.system = systemServices(frontFrame, environment, ending);
    const notifications =
      process.platform === "linux"
        ? new DesktopNotifications(() => this.#bus("session"), name, icon)
        : new PageNotifications(frontFrame, (...notice) =>
            this.#trays.forEach((tray) => void tray.notify?.(...notice)),
          );
    this.notifications = {
      supported: () => notifications.supported(),
      // Ignore errors caused only by the end of the application.
      show: (...notice) => ending.aborted || notifications.show(...notice),
    };
  }

  createTray(options: Parameters<Shell["createTray"]>[0]): ReturnType<Shell["createTray"]> {
    const tray = createTray({ ...this.#options, bus: () => this.#bus("session") }, options);
    this.#trays.add(tray);
    return tray;
  }

  hasTrayIcon(): boolean {
    return [...this.#trays].some((tray) => tray.isShown());
  }

  setBadge(count: number): void {
    if (process.platform === "darwin") this.#frontWindow()?.frame?.tell("setBadge", count);
    // If the desktop's bus is gone, no number can be shown.
    else showBadge(this.#bus("session"), this.#options.name, count).catch(() => {});
  }

  watchPower(tell: (event: "suspend" | "resume") => void): void {
    watchPower(this.#bus("system"), tell);
  }

  /** Stops all dialogs, notifications and messages. */
  end(): void {
    this.#ending.abort();
  }

  async close(): Promise<void> {
    // Often the second call after a quit, which does no harm: aborting again has no effect.
    this.end();
    // A connection may still be under way, so it is awaited and then closed. `Bus.connect` gives
    // undefined on failure instead of throwing, so one missing bus doesn't keep the others open.
    for (const bus of this.#buses.values()) (await bus)?.close();
  }

  /** The focused window, or any other that is open. */
  #frontWindow(): (ShellWindow & Pick<Window, "frame">) | undefined {
    // A window without a frame can't show anything, so it is left out even when focused. If none
    // of the rest has the focus, the one opened first is taken.
    const standing = [...this.#options.windows].filter((window) => window.frame);
    return standing.find((window) => window.focused) ?? standing[0];
  }

  async #findPortal(): Promise<boolean> {
    const bus = await this.#bus("session");
    const asked = bus?.call(
      "org.freedesktop.portal.Desktop",
      "/org/freedesktop/portal/desktop",
      "org.freedesktop.DBus.Properties.Get",
      "ss",
      ["org.freedesktop.portal.FileChooser", "version"],
    );
    // Any reply counts as a portal, whatever its version. A missing bus, an error and a call past
    // its limit all end as undefined, and so as false.
    return (await asked?.catch(() => undefined)) !== undefined;
  }

  #bus(kind: BusKind): Promise<Bus | undefined> {
    const bus = this.#buses.get(kind) ?? Bus.connect(kind, this.#options.environment);
    this.#buses.set(kind, bus);
    return bus;
  }
}
