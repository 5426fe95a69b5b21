import { DesktopAuthSession } from "../host/account/desktop-auth-session.ts";
import { refreshingDesktopAnalytics } from "../host/analytics/desktop-analytics.ts";
import type { AnalyticsSink } from "../host/analytics/events.ts";
import {
  ANALYTICS_EVENTS,
  analyticsIdentityFromSessionUser,
  NOOP_ANALYTICS,
} from "../host/analytics/events.ts";
import { Bridge } from "../host/bridge/bridge.ts";
import { namedPush, withSessionNames } from "../host/sessions/session-names.ts";
import { bindDesktopAuth, currentDesktopCredential } from "../host/settings/desktop-credentials.ts";
import { getDesktopSettings } from "../host/settings/desktop-settings.ts";
import { setLanguage } from "../shared/language/ui-language.ts";
import type { BridgePush } from "../shared/protocol/bridge-push.ts";
import type { DesktopBootstrap } from "../shared/protocol/ipc-protocol.ts";
import type { Shell, Submenu } from "../shell/contract.ts";
import { ShellController } from "./activity/shell-controller.ts";
import { configureHostEnvironment, openInBrowser } from "./host-environment.ts";
import { createIpcRouter, type IpcRouter } from "./ipc/ipc-router.ts";
import { applicationMenu, showApplicationMenu } from "./menus/application-menu.ts";
import { showContextMenu } from "./menus/context-menu.ts";
import { createAppRequestHandler } from "./requests/dispatcher.ts";
import { removeRetiredData } from "./retired-data.ts";
import { MainWindow } from "./window/main-window.ts";
import { applySpellCheckerLanguage } from "./window/spell-checker.ts";

const TEARDOWN_LIMIT_MS = 5000;
const ANALYTICS_LIMIT_MS = 2000;

export interface DesktopOptions {
  shell: Shell;
  bridgeScript: string;
  analytics?: AnalyticsSink;
  practice?: DesktopBootstrap["practice"];
}

/** Creates the long-lived services in their order, opens the window, and takes all down again at quit. */
export function startDesktop({
  shell,
  bridgeScript,
  analytics: sink = NOOP_ANALYTICS,
  practice,
}: DesktopOptions): void {
  removeRetiredData();
  setLanguage(getDesktopSettings().language);
  const auth = new DesktopAuthSession({ openExternal: (url) => openInBrowser(shell, url) });
  const validatedUser = () => auth.validatedSessionUser();
  configureHostEnvironment(shell);

  const analytics = refreshingDesktopAnalytics(sink, validatedUser);
  const identify = () => analytics.identify?.(analyticsIdentityFromSessionUser(validatedUser()));
  const validateIdentity = () => {
    identify();
    void auth.refreshPersistedSession().then(identify, identify);
  };
  analytics.capture(ANALYTICS_EVENTS.appStarted);

  // Pushes that come before the router stands reach no page, and hold nobody.
  let router: IpcRouter | undefined;
  let controller: ShellController | undefined;
  const push = (raw: BridgePush) => {
    const named = namedPush(raw);
    controller?.ingest(named);
    return router?.broadcast(named);
  };
  const bridge = new Bridge(push, { analytics, validatedMemoryUser: validatedUser });
  const stopAuth = auth.onChange(() => {
    identify();
    bridge.agent.refreshProjectMemoryConfiguration();
    bridge.sessionsChanged();
  });
  bindDesktopAuth(auth);
  validateIdentity();

  const window = new MainWindow({
    shell,
    bridgeScript,
    // Neither previews nor app views are served yet.
    isFrameAllowed: () => false,
    onFocus: () => {
      validateIdentity();
      router?.broadcastShell({ kind: "activated" });
      controller?.settleVisible();
    },
    onClosed: () => {
      controller?.setVisibleSessions([]);
      if (process.platform !== "darwin") shell.quit();
    },
  });

  let menus: Submenu[] = [];
  const rebuildMenu = () => {
    menus = applicationMenu({
      shell,
      send: (intent) => window.sendIntent(intent),
      isOnboarded: () => currentDesktopCredential() !== null,
      shortcutOverrides: () => getDesktopSettings().shortcutOverrides,
    });
    shell.menus.setApplicationMenu(menus);
  };
  const surface = new ShellController({ windows: window, rebuildMenu });
  controller = surface;

  router = createIpcRouter({
    shell,
    bridge,
    auth,
    surface,
    menus: {
      showContextMenu: (over, params) => showContextMenu(shell, over, params),
      showApplicationMenu: (over, params) => showApplicationMenu(shell, menus, over, params),
    },
    practice,
    titleBar: { insetTitleBar: process.platform === "darwin", customTitleBar: process.platform === "linux" },
    handleAppRequest: createAppRequestHandler({
      shell,
      auth,
      analytics,
      applySpellCheckerLanguage: (language) => applySpellCheckerLanguage(shell.menus.spellChecker, language),
      openAddress: (url) => openInBrowser(shell, url),
    }),
    onSettingsSaved: validateIdentity,
  });

  window.open();
  surface.ingest({ kind: "sessions-changed", sessions: withSessionNames(bridge.agent.list()) });

  shell.onAllWindowsClosed(() => {
    if (process.platform !== "darwin") shell.quit();
  });
  quitInOrder(shell, {
    first: () => window.saveBounds(),
    steps: [stopAuth, () => surface.dispose(), () => router?.dispose(), () => bridge.dispose()],
    last: () => analytics.shutdown(ANALYTICS_LIMIT_MS),
  });
}

interface Teardown {
  first(): void;
  /** Each is carried out whatever became of the one before it. */
  steps: (() => unknown)[];
  last(): Promise<void>;
}

/** Holds the first quit request back until everything is taken down, but never longer than its time. */
function quitInOrder(shell: Shell, { first, steps, last }: Teardown): void {
  let quitting = false;
  shell.onQuitRequest(async (hold) => {
    hold();
    if (quitting) return;
    quitting = true;
    const exit = () => shell.exit(Number(process.exitCode ?? 0));
    const forced = setTimeout(exit, TEARDOWN_LIMIT_MS);
    for (const step of [first, ...steps]) {
      try {
        await step();
      } catch (error) {
        console.error("[desktop] teardown failed:", error);
      }
    }
    await last().catch(() => {});
    clearTimeout(forced);
    exit();
  });
}
