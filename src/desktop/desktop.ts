import type { DesktopAuthSession } from "../host/account/desktop-auth-session.ts";
import type { AnalyticsSink } from "../host/analytics/events.ts";
import type { BridgeServices } from "../host/bridge/bridge-services.ts";
import type { ShellEvent } from "../shared/protocol/shell-protocol.ts";
import type { DesktopSettings } from "../shared/settings/settings.ts";
import type { Page, Shell, ShellWindow, Submenu } from "../shell/contract.ts";
import type { DesktopSurfaces } from "./activity/surfaces.ts";
import type { PageStorage } from "./window/page-storage.ts";

/** What the application lends to its subsystems. */
export interface Desktop {
  readonly shell: Shell;
  readonly host: BridgeServices;
  readonly auth: DesktopAuthSession;
  readonly analytics: AnalyticsSink;
  readonly surface: DesktopSurfaces;
  readonly pageStorage: PageStorage;
  /** The window that shows the workbench page, while it is open. */
  mainWindow(): ShellWindow | undefined;
  /** What every window needs that shows a page of the workbench. */
  readonly panelPage: { bridgeScript: string; guard(page: Page): void };
  /** The menus of the menu bar as they are now. */
  menus(): Submenu[];
  /** Tells every page. */
  tell(event: ShellEvent): void;
  settingsSaved(settings: DesktopSettings): void;
}
