import { setTimeout as pause } from "node:timers/promises";
import { DesktopAuthSession } from "../host/account/desktop-auth-session.ts";
import { refreshingDesktopAnalytics } from "../host/analytics/desktop-analytics.ts";
import type { AnalyticsSink } from "../host/analytics/events.ts";
import { ANALYTICS_EVENTS, NOOP_ANALYTICS } from "../host/analytics/events.ts";
import { Bridge } from "../host/bridge/bridge.ts";
import { restoreAttachmentOwners } from "../host/sessions/attachments/attachment-owners.ts";
import { assertRegistryReadable } from "../host/sessions/registry-store.ts";
import { restoreSessionList } from "../host/sessions/restored-list.ts";
import { currentDesktopCredential, installSessionCredentials } from "../host/settings/desktop-credentials.ts";
import { getDesktopSettings, publicDesktopSettings } from "../host/settings/desktop-settings.ts";
import { brokenStateFolder, setAsideBrokenState } from "../host/state/broken-state.ts";
import { productName } from "../shared/brand/brand-record.ts";
import { setLanguage, t } from "../shared/language/ui-language.ts";
import { isCustomModel } from "../shared/models/harness-provider.ts";
import { type DesktopBootstrap, STUCK } from "../shared/protocol/ipc-protocol.ts";
import type { ShellEvent } from "../shared/protocol/shell-protocol.ts";
import { errorMessage } from "../shared/text/error-message.ts";
import type { Shell, Submenu } from "../shell/contract.ts";
import { systemNotifier } from "./activity/notifications.ts";
import { DesktopSurfaces } from "./activity/surfaces.ts";
import { configureHostEnvironment, openInBrowser } from "./host-environment.ts";
import { createIpcRouter, type IpcRouter } from "./ipc/ipc-router.ts";
import { applicationMenu } from "./menus/application-menu.ts";
import { removeRetiredData } from "./retired-data.ts";
import { desktopSubsystems } from "./subsystems.ts";
import { updatesItself } from "./updates/updates.ts";
import { MainWindow } from "./window/main-window.ts";
import { PageStorage } from "./window/page-storage.ts";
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
  const broken = setAsideBrokenState();
  await restoreSessionList();
  await restoreAttachmentOwners();
  removeRetiredData();
  let lastSettings = getDesktopSettings();
  /** While the settings file can't be read, the settings read last stay in force. */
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
  const pageStorage = await PageStorage.open();
  const auth = new DesktopAuthSession({ openExternal: (url) => openInBrowser(shell, url) });
  const validatedUser = () => auth.validatedSessionUser();
  configureHostEnvironment(shell);

  const analytics = refreshingDesktopAnalytics(sink, validatedUser);
  // The analytics look the account up themselves; null only makes them look.
  const identify = () => analytics.identify?.(null);
  const validateIdentity = () => {
    identify();
    void auth.refreshPersistedSession().then(identify, identify);
  };
  analytics.capture(ANALYTICS_EVENTS.appStarted);

  // Until the router exists there are no pages to tell, and nothing waits for them.
  let router: IpcRouter | undefined;
  const tell = (event: ShellEvent) => router?.broadcastShell(event);
  const applyTheme = () => {
    shell.theme.source = settings().theme;
  };
  let isEnding = false;
  // On macOS too: without its window nothing could bring the application back.
  const quitUnlessBusy = () => {
    if (isEnding || bridge.keepsAlive()) return;
    isEnding = true;
    shell.quit();
  };
  const window = new MainWindow({
    shell,
    bridgeScript,
    settings,
    isFrameAllowed: (url) => bridge.servesFrame(url),
    onStuck: (isStuck) => pageStorage.keep(STUCK, isStuck ? "true" : null),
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
      // A notice without a session comes from a scheduled task.
      window.sendIntent(
        sessionId === "" ? { kind: "tab", tab: "schedules" } : { kind: "openSession", sessionId },
      );
    },
  });
  const surface = new DesktopSurfaces({
    windows: window,
    notifier,
    notifyPullRequest: notifier.notifyPullRequest,
  });

  const bridge = new Bridge((push) => router?.broadcast(push), {
    ...{ auth, analytics },
    subsystems: (host) =>
      desktopSubsystems({
        ...{ shell, host, auth, analytics, surface, tell, pageStorage },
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
  const stopAuth = auth.onChange((state) => {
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
    // Only the main window gets pushes: the panel asks for what it shows, and must not slow the agents down.
    takesPushes: (page) => page === window.shellWindow?.page,
    bootstrap: () => ({
      settings: publicDesktopSettings(settings()),
      auth: auth.snapshot(),
      platform: platformName(process.platform),
      systemDark: shell.theme.dark,
      insetTitleBar: shell.titleBar === "inset",
      customTitleBar: shell.titleBar === "page",
      leftButtons: shell.leftButtons,
      keyBesideOne: shell.keyBesideOne,
      version: shell.version,
      updatesItself: updatesItself(shell),
      kept: pageStorage.entries(),
      ...(practice && { practice }),
    }),
  });

  const ends = [stopAuth, stopTheme, () => router?.dispose(), () => bridge.dispose()];
  try {
    await bridge.start();
    await shell.started;
    // By now the shell knows which keyboard shortcuts there are.
    rebuildMenu();
    window.open();
    if (broken.length > 0) tellOfBrokenState(window, shell, broken);
  } catch (error) {
    await takeDown(ends);
    throw error;
  }
  // The surfaces outside of the window show the stored sessions from the start.
  bridge.sessionsChanged();

  shell.onAllWindowsClosed(quitUnlessBusy);
  // The application may go on without a window; starting it again then opens one, or leaves it to the one that opens.
  shell.onSecondStart(() => {
    if (isEnding || window.isPageReady) return false;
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
      // Waits until the page has stored what is being written there, but not for a page that hangs.
      () => Promise.race([router?.broadcast({ kind: "ping" }), pause(PAGE_LIMIT_MS)]),
      () => window.saveBounds(),
      ...ends,
      () => analytics.shutdown(ANALYTICS_LIMIT_MS),
    ],
    // Ends the agent's child processes even when another step hangs.
    () => bridge.agent.dispose(),
    (impatience) => {
      // A window that opens meanwhile begins with the texts of the one that is gone, and is signed in to the same sites.
      pageStorage.release();
      shell.endBrowser().catch(console.error);
      return bridge.finish(impatience);
    },
  );
}

/** Tells which state files were damaged, once the window has loaded its page. */
function tellOfBrokenState({ shellWindow: over }: MainWindow, shell: Shell, broken: readonly string[]): void {
  const [names, folder] = [broken.join(", "), brokenStateFolder()];
  const text = t(
    `Havia arquivos danificados: ${names}. O que dava para refazer foi refeito, e o que restou deles está em ${folder}.`,
    `Some files were damaged: ${names}. What could be rebuilt was, and what is left of them is in ${folder}.`,
  );
  const stop = over?.page.on("loading", (isLoading) => {
    if (isLoading) return;
    stop?.();
    void shell.dialogs.message({ title: productName(), text, over });
  });
}

function platformName(platform: string): DesktopBootstrap["platform"] {
  return platform === "darwin" || platform === "win32" ? platform : "linux";
}

/** A step that fails does not keep the others from running. */
async function takeDown(steps: readonly (() => unknown)[]): Promise<void> {
  for (const step of steps) {
    try {
      await step();
    } catch (error) {
      console.error("[desktop] teardown failed:", error);
    }
  }
}

/**
 * Holds the first quit request back until everything is taken down, but never longer than its time. Then the windows
 * are gone and only the work that `finish` waits for goes on; another quit request stops that too.
 */
function quitInOrder(
  shell: Shell,
  steps: readonly (() => unknown)[],
  cut: () => void,
  finish: (impatience: AbortSignal) => Promise<unknown>,
): void {
  let quitting = false;
  let impatience: AbortController | undefined;
  shell.onQuitRequest(async (hold) => {
    hold();
    impatience?.abort();
    if (quitting) return;
    quitting = true;
    const exit = async () => {
      if (impatience) return;
      impatience = new AbortController();
      const { signal } = impatience;
      const patienceEnds = new Promise((end) => {
        signal.addEventListener("abort", () => setTimeout(end, TEARDOWN_LIMIT_MS));
      });
      for (const window of shell.windows()) window.close();
      await Promise.race([finish(signal), patienceEnds]);
      await shell.exit(Number(process.exitCode ?? 0));
    };
    const forced = setTimeout(() => takeDown([cut, exit]), TEARDOWN_LIMIT_MS);
    await takeDown(steps);
    clearTimeout(forced);
    await exit();
  });
}
