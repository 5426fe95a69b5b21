import type { DesktopAuthSession } from "../host/account/desktop-auth-session.ts";
import type { AnalyticsSink } from "../host/analytics/events.ts";
import type { BridgeServices } from "../host/bridge/bridge-services.ts";
import type { Subsystem } from "../host/bridge/subsystem.ts";
import type { ShellEvent } from "../shared/protocol/shell-protocol.ts";
import type { DesktopSettings } from "../shared/settings/settings.ts";
import type { Shell, Submenu } from "../shell/contract.ts";
import type { ShellController } from "./activity/shell-controller.ts";
import { openInBrowser } from "./host-environment.ts";
import { menuRequests } from "./menus/menu-requests.ts";
import { attachmentRequests } from "./requests/attachments.ts";
import { budgetRequests } from "./requests/budgets.ts";
import { executionTraceRequests } from "./requests/execution-traces.ts";
import { folderRequests } from "./requests/folders.ts";
import { linkRequests } from "./requests/links.ts";
import { sessionRequests } from "./requests/sessions.ts";
import { settingsRequests } from "./requests/settings.ts";
import { shellRequests } from "./requests/surfaces.ts";
import { usageRequests } from "./requests/usage.ts";

/** What the application lends to its subsystems. */
export interface Desktop {
  readonly shell: Shell;
  readonly host: BridgeServices;
  readonly auth: DesktopAuthSession;
  readonly analytics: AnalyticsSink;
  readonly surface: ShellController;
  /** Those of the menu bar as it is now. */
  menus(): Submenu[];
  /** Tells every page. */
  tell(event: ShellEvent): void;
  settingsSaved(settings: DesktopSettings): void;
}

/** Everything that the desktop has beyond the host. */
export function desktopSubsystems(desktop: Desktop): Subsystem[] {
  const { shell, host, auth, analytics, surface } = desktop;
  return [
    {
      requests: shellRequests(surface, shell),
      hear: (push) => surface.ingest(push),
      keeper: { forget: (sessionId) => surface.forget(sessionId) },
      dispose: () => surface.dispose(),
    },
    { requests: menuRequests(shell, desktop.menus) },
    { requests: settingsRequests({ auth, onSaved: desktop.settingsSaved }) },
    { requests: sessionRequests(host) },
    { requests: attachmentRequests({ shell }) },
    { requests: linkRequests({ analytics, openAddress: (url) => openInBrowser(shell, url) }) },
    { requests: folderRequests() },
    { requests: budgetRequests() },
    { requests: usageRequests({ auth }) },
    { requests: executionTraceRequests({ auth }) },
  ];
}
