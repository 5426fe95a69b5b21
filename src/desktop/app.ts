import { setTimeout as pause } from "node:timers/promises";
import { DesktopAuthSession } from "../host/account/desktop-auth-session.ts";
import { refreshingDesktopAnalytics } from "../host/analytics/desktop-analytics.ts";
import type { AnalyticsSink } from "../host/analytics/events.ts";
import { ANALYTICS_EVENTS, NOOP_ANALYTICS } from "../host/analytics/events.ts";
import { Bridge } from "../host/bridge/bridge.ts";
import { assertRegistryReadable } from "../host/sessions/registry-store.ts";
import { currentDesktopCredential, installSessionCredentials } from "../host/settings/desktop-credentials.ts";
import { getDesktopSettings, publicDesktopSettings } from "../host/settings/desktop-settings.ts";
import { setLanguage } from "../shared/language/ui-language.ts";
import { isCustomModel } from "../shared/models/harness-provider.ts";
import type { DesktopBootstrap } from "../shared/protocol/ipc-protocol.ts";
import type { ShellEvent } from "../shared/protocol/shell-protocol.ts";
import { errorMessage } from "../shared/text/error-message.ts";
import type { Shell, Submenu } from "../shell/contract.ts";
import { systemNotifier } from "./activity/notifications.ts";
import { ShellController } from "./activity/shell-controller.ts";
import { configureHostEnvironment, openInBrowser } from "./host-environment.ts";
import { createIpcRouter, type IpcRouter } from "./ipc/ipc-router.ts";
import { applicationMenu } from "./menus/application-menu.ts";
import { removeRetiredData } from "./retired-data.ts";
import { desktopSubsystems } from "./subsystems.ts";
import { updatesItself } from "./updates/updates.ts";
import { MainWindow } from "./window/main-window.ts";
import { applySpellCheckerLanguage } from "./window/spell-checker.ts";

const TEARDOWN_LIMIT_MS = 5000;
const ANALYTICS_LIMIT_MS = 2000;
const PAGE_LIMIT_MS = 500;

export interface DesktopOptions {
  shell: Shell;
  bridgeScript: string;
  analytics?: AnalyticsSink;
  practice?: DesktopBootstrap["practice"];
}

/** Creates the long-lived services in their order, opens the window, and takes all down again at quit. */
export async function startDesktop({
  shell,
  bridgeScript,
  analytics: sink = NOOP_ANALYTICS,
  practice,
}: DesktopOptions): Promise<void> {
  removeRetiredData();
  let lastSettings = getDesktopSettings();
  /** While the file can't be read, what it said last holds on. */
  const settings = () => {
    try {
      lastSettings = getDesktopSettings();
    } catch (error) {
      console.error("[desktop]", errorMessage(error));
    }
    return lastSettings;
  };
  setLanguage(lastSettings.language);
  assertRegistryReadable();
  const auth = new DesktopAuthSession({ openExternal: (url) => openInBrowser(shell, url) });
  const validatedUser = () => auth.validatedSessionUser();
  configureHostEnvironment(shell);

  const analytics = refreshingDesktopAnalytics(sink, validatedUser);
  // It finds out by itself who that is.
  const identify = () => analytics.identify?.(null);
  const validateIdentity = () => {
    identify();
    void auth.refreshPersistedSession().then(identify, identify);
  };
  analytics.capture(ANALYTICS_EVENTS.appStarted);

  // What is told before the router stands reaches no page, and holds nobody.
  let router: IpcRouter | undefined;
  const tell = (event: ShellEvent) => router?.broadcastShell(event);
  const applyTheme = () => {
    shell.theme.source = settings().theme;
  };
  // On every system: nothing but its window would bring the application back.
  const quitUnlessBusy = () => {
    if (!bridge.keepsAlive()) shell.quit();
  };
  const window = new MainWindow({
    shell,
    bridgeScript,
    settings,
    isFrameAllowed: (url) => bridge.servesFrame(url),
    onFocus: () => {
      validateIdentity();
      applyTheme();
      tell({ kind: "activated" });
      surface.settleVisible();
    },
    onBlur: () => tell({ kind: "deactivated" }),
    onClosed: () => {
      surface.setVisibleSessions([]);
      quitUnlessBusy();
    },
  });

  let menus: Submenu[] = [];
  const isSignedIn = () => currentDesktopCredential() !== null;
  const rebuildMenu = () => {
    menus = applicationMenu({
      shell,
      send: (intent) => window.sendIntent(intent),
      // Models of the person's own need no account.
      isOnboarded: () => isSignedIn() || isCustomModel(settings().model),
      isSignedIn,
      shortcutOverrides: () => settings().shortcutOverrides,
    });
    shell.menus.setApplicationMenu(menus);
  };
  rebuildMenu();
  const notifier = systemNotifier({
    notifications: shell.notifications,
    isAppActive: () => window.isAppActive(),
    preferences: settings,
    activate(sessionId) {
      window.activateApp();
      // What no session holds was planned.
      window.sendIntent(
        sessionId === "" ? { kind: "tab", tab: "schedules" } : { kind: "openSession", sessionId },
      );
    },
  });
  const surface = new ShellController({
    windows: window,
    notifier,
    notifyPullRequest: notifier.notifyPullRequest,
  });

  const bridge = new Bridge((push) => router?.broadcast(push), {
    analytics,
    validatedMemoryUser: validatedUser,
    confirmMemoryUser: () => auth.refreshPersistedSession(),
    subsystems: (host) =>
      desktopSubsystems({
        ...{ shell, host, auth, analytics, surface, tell },
        mainWindow: () => window.shellWindow,
        panelPage: { bridgeScript, guard: (page) => window.guard(page) },
        menus: () => menus,
        settingsSaved({ language }) {
          applySpellCheckerLanguage(shell.menus.spellChecker, language);
          applyTheme();
          rebuildMenu();
          surface.languageChanged();
          validateIdentity();
        },
      }),
  });
  let { revision } = auth.snapshot();
  const stopAuth = auth.onChange((state) => {
    identify();
    // The host's own view of the account tells everybody else.
    if (state.revision !== revision) bridge.auth.syncFromDisk();
    revision = state.revision;
    rebuildMenu();
    tell({ kind: "auth", state });
  });
  installSessionCredentials(auth);
  validateIdentity();
  applyTheme();
  const stopTheme = shell.theme.onChange((systemDark) => tell({ kind: "system-theme", systemDark }));
  router = createIpcRouter({
    shell,
    host: bridge,
    // The panel asks for what it shows, and must hold up no agent.
    takesPushes: (page) => page === window.shellWindow?.page,
    bootstrap: () => ({
      settings: publicDesktopSettings(settings()),
      auth: auth.snapshot(),
      platform: platformName(process.platform),
      systemDark: shell.theme.dark,
      insetTitleBar: shell.titleBar === "inset",
      customTitleBar: shell.titleBar === "page",
      leftButtons: shell.leftButtons,
      version: shell.version,
      updatesItself: updatesItself(shell),
      ...(practice && { practice }),
    }),
  });

  const ends = [stopAuth, stopTheme, () => router?.dispose(), () => bridge.dispose()];
  try {
    await bridge.start();
    await shell.started;
    window.open();
  } catch (error) {
    await takeDown(ends);
    throw error;
  }
  // The surfaces around the window begin with the sessions that there are.
  bridge.sessionsChanged();

  shell.onAllWindowsClosed(quitUnlessBusy);
  let isEnding = false;
  // Who opens the application again wants the one that went on without a window.
  shell.onSecondStart(() => {
    if (isEnding || (window.shellWindow && !window.shellWindow.destroyed)) return false;
    // The answer goes first: the other process waits for it.
    setImmediate(() => window.activateApp());
    return true;
  });
  quitInOrder(
    shell,
    [
      () => {
        isEnding = true;
        tell({ kind: "deactivated" });
      },
      // The page keeps what is being written there. One that hangs must not hold up the end.
      () => Promise.race([router?.broadcast({ kind: "ping" }), pause(PAGE_LIMIT_MS)]),
      () => window.saveBounds(),
      ...ends,
      () => analytics.shutdown(ANALYTICS_LIMIT_MS),
    ],
    // No child of the agent outlives the application, whatever hangs.
    () => bridge.agent.dispose(),
  );
}

function platformName(platform: string): DesktopBootstrap["platform"] {
  return platform === "darwin" || platform === "win32" ? platform : "linux";
}

/** Each step is carried out whatever became of the one before it. */
async function takeDown(steps: readonly (() => unknown)[]): Promise<void> {
  for (const step of steps) {
    try {
      await step();
    } catch (error) {
      console.error("[desktop] teardown failed:", error);
    }
  }
}

/** Holds the first quit request back until everything is taken down, but never longer than its time. */
function quitInOrder(shell: Shell, steps: readonly (() => unknown)[], cut: () => void): void {
  let quitting = false;
  shell.onQuitRequest(async (hold) => {
    hold();
    if (quitting) return;
    quitting = true;
    const exit = () => shell.exit(Number(process.exitCode ?? 0));
    const forced = setTimeout(() => takeDown([cut, exit]), TEARDOWN_LIMIT_MS);
    await takeDown(steps);
    clearTimeout(forced);
    exit();
  });
}
