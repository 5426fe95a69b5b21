import type { DesktopAuthSession } from "../host/account/desktop-auth-session.ts";
import type { AnalyticsSink } from "../host/analytics/events.ts";
import type { BridgeServices } from "../host/bridge/bridge-services.ts";
import type { Subsystem } from "../host/bridge/subsystem.ts";
import { connectors } from "../host/connectors/connector-subsystem.ts";
import { pluginMcpServers } from "../host/plugins/plugin-servers.ts";
import { plugins } from "../host/plugins/plugins.ts";
import { skills } from "../host/skills/skills.ts";
import { speech } from "../host/speech/speech.ts";
import type { ShellEvent } from "../shared/protocol/shell-protocol.ts";
import type { DesktopSettings } from "../shared/settings/settings.ts";
import type { Shell, ShellWindow, Submenu } from "../shell/contract.ts";
import type { ShellController } from "./activity/shell-controller.ts";
import { browser } from "./browser/browser.ts";
import { chat } from "./chat/chat.ts";
import { loadImage } from "./chat/chat-images.ts";
import { cloud } from "./cloud/cloud.ts";
import { sessionTitles } from "./completions/session-titles.ts";
import { documents } from "./documents/documents.ts";
import { changes } from "./github/changes.ts";
import { openInBrowser } from "./host-environment.ts";
import { menuRequests } from "./menus/menu-requests.ts";
import { remote } from "./remote/remote.ts";
import { attachmentRequests } from "./requests/attachments.ts";
import { budgetRequests } from "./requests/budgets.ts";
import { executionTraceRequests } from "./requests/execution-traces.ts";
import { folderRequests } from "./requests/folders.ts";
import { linkRequests } from "./requests/links.ts";
import { sessionRequests } from "./requests/sessions.ts";
import { settingsRequests } from "./requests/settings.ts";
import { shellRequests } from "./requests/surfaces.ts";
import { schedules } from "./schedules/schedules.ts";
import { skillCatalogue } from "./skill-catalogue/skill-catalogue.ts";
import { terminals } from "./terminal/terminals.ts";
import { usage } from "./usage/usage.ts";
import { whiteboard } from "./whiteboard/whiteboard.ts";

/** What the application lends to its subsystems. */
export interface Desktop {
  readonly shell: Shell;
  readonly host: BridgeServices;
  readonly auth: DesktopAuthSession;
  readonly analytics: AnalyticsSink;
  readonly surface: ShellController;
  /** The one that shows the workbench page, while it is open. */
  mainWindow(): ShellWindow | undefined;
  /** Those of the menu bar as it is now. */
  menus(): Submenu[];
  /** Tells every page. */
  tell(event: ShellEvent): void;
  settingsSaved(settings: DesktopSettings): void;
}

/** Everything that the desktop has beyond the host. */
export function desktopSubsystems(desktop: Desktop): Subsystem[] {
  const { shell, host, auth, analytics, surface } = desktop;
  const connectorList = connectors(host, pluginMcpServers);
  const hosts = remote(desktop);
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
    { requests: attachmentRequests({ shell, chatImage: loadImage }) },
    { requests: linkRequests({ analytics, openAddress: (url) => openInBrowser(shell, url) }) },
    { requests: folderRequests() },
    changes(desktop),
    documents(desktop),
    { requests: budgetRequests() },
    usage(desktop),
    { requests: executionTraceRequests({ auth }) },
    connectorList,
    browser(desktop),
    hosts,
    terminals(desktop, hosts.shells),
    chat(desktop),
    cloud(desktop),
    speech(),
    plugins(host, connectorList),
    skills(host),
    skillCatalogue(shell),
    sessionTitles(host),
    schedules(desktop),
    whiteboard(desktop),
  ];
}
