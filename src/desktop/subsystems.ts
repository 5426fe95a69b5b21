/*
 * Puts together the list of subsystems that the desktop adds, and gives each the parts of the
 * desktop that it works with. What several entries need is made before the list: the connectors
 * also serve the plugins, the remote hosts lend their shells to the terminals, and the folder apps
 * serve the menus besides their own requests. Some entries are built whole by their own function;
 * others are plain objects that only answer requests.
 */
import type { Subsystem } from "../host/bridge/subsystem.ts";
import { connectors } from "../host/connectors/connector-subsystem.ts";
import { pluginMcpServers } from "../host/plugins/plugin-servers.ts";
import { plugins } from "../host/plugins/plugins.ts";
import { skills } from "../host/skills/skills.ts";
import { speech } from "../host/speech/speech.ts";
import { browser } from "./browser/browser.ts";
import { changes } from "./changes/changes.ts";
import { chat } from "./chat/chat.ts";
import { loadImage } from "./chat/chat-images.ts";
import { cloud } from "./cloud/cloud.ts";
import { sessionTitles } from "./completions/session-titles.ts";
import type { Desktop } from "./desktop.ts";
import { documents } from "./documents/documents.ts";
import { FolderApps } from "./folder-apps/folder-apps.ts";
import { openInBrowser } from "./host-environment.ts";
import { menuBar } from "./menus/menu-bar.ts";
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
import { updates } from "./updates/updates.ts";
import { usage } from "./usage/usage.ts";
import { whiteboard } from "./whiteboard/whiteboard.ts";
import { pageStorageRequests } from "./window/page-storage.ts";

/** Everything that the desktop has beyond the host. */
export function desktopSubsystems(desktop: Desktop): Subsystem[] {
  const { shell, host, auth, analytics, surface } = desktop;
  // The same object is listed below and given to the plugins; a second call would leave the
  // plugins with connectors that are not in the list.
  const connectorList = connectors(host, pluginMcpServers);
  // Its shells go to the terminals, which refuse a folder on another machine without them and use
  // them to notice a lost connection.
  const hosts = remote(desktop);
  // Shared by the menu requests and its own requests, so that both work on the same instance.
  const folderApps = new FolderApps(shell.system);
  return [
    {
      requests: shellRequests(surface, shell),
      // The surface takes part in four ways: it answers requests, hears pushes, keeps state by
      // session and is disposed of at the end.
      hear: (push) => surface.ingest(push),
      keeper: {
        // Forgetting is unconditional, but the move below depends on turns. It is compared with
        // undefined, so 0 turns still makes the surface follow the session to its new id.
        forget: (sessionId) => surface.forget(sessionId),
        // For a draft that begins, "session-adopted" does this.
        move: (from, to, turns) => turns !== undefined && surface.follow(from, to),
      },
      dispose: () => surface.dispose(),
    },
    menuBar(desktop),
    { requests: menuRequests(shell, desktop.menus, folderApps) },
    { requests: settingsRequests(host, desktop.settingsSaved) },
    { requests: sessionRequests(host) },
    { requests: pageStorageRequests(desktop.pageStorage) },
    { requests: attachmentRequests({ shell, chatImage: loadImage }) },
    { requests: linkRequests({ analytics, openAddress: (url) => openInBrowser(shell, url) }) },
    { requests: folderRequests() },
    { requests: folderApps.requests },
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
    updates(desktop),
  ];
}
