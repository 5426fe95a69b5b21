/*
 * Runs the application's windows in a browser process and returns the object through which the
 * application uses them. `startShell` checks the surroundings, then opens the file server and
 * takes a profile, because the browser's start needs the port and the profile folder. The shell is
 * returned without waiting for the browser; `started` tells when that is up. The closures share
 * local state: the windows, the theme, the last known screens and the flags for ending. `quit`
 * asks the listeners and, unless one holds it, goes on to `exit`, which closes the desktop
 * services, the browser, the server and the profile in this order.
 */
import { basename, join, resolve } from "node:path";
import type { Partition, Rect, Shell, ShellFolders, ShellWindow } from "./contract.ts";
import { BrowserKeeper } from "./engine/browser-keeper.ts";
import { findBrowser, snapFolder } from "./engine/browser-process.ts";
import { startEngine } from "./engine/engine.ts";
import { serveFiles } from "./engine/file-server.ts";
import { FRAME_HOST, frameApp, PAGE_HOST, workbenchSite } from "./engine/frame-app.ts";
import { takeProfile } from "./engine/profile.ts";
import { Listeners } from "./listeners.ts";
import { ShellMenus } from "./menus/shell-menus.ts";
import { spellCheckerIn } from "./menus/spell-checker.ts";
import { ChannelTable } from "./pages/channels.ts";
import { ShellStartError } from "./start-error.ts";
import { hasLeftButtons } from "./system/window-buttons.ts";
import { ViewPartition } from "./tabs/view-partition.ts";
import { ShellTheme } from "./theme.ts";
import { TookTooLong, within } from "./waiting.ts";
import { Window, type WindowHost } from "./windows/shell-window.ts";

export interface ShellOptions {
  name: string;
  version: string;
  packaged: boolean;
  folders: ShellFolders;
  /** The folder with the workbench document `index.html` and its files. */
  pageFolder: string;
  /** A square PNG. */
  icon: string;
  /** Features of the engine to switch on. */
  features?: string[];
  /** The user's language, "pt-BR" or "en", read each time the layer shows a text of its own. */
  language(): string;
  /** The colour scheme at the start; by default the system's. */
  dark?: boolean;
  /** Whether another user's program listens at the name of a local socket. */
  isTakenByOthers?(name: string): boolean;
  headless?: boolean;
  /** Also opens a debugging port, for tests of the running application. */
  testing?: boolean;
  environment?: NodeJS.ProcessEnv;
  /** Opens windows without a frame page even if the browser supports them. */
  plain?: boolean;
  /** Replaces the end of this process in tests. `exit` then settles once the browser has ended. */
  endProcess?(code: number): void;
}

/** SIGHUP is sent when the terminal that started the application is closed. */
const QUIT_SIGNALS = ["SIGINT", "SIGTERM", "SIGHUP"] as const;

interface ShellEvents {
  focus: ShellWindow;
  allClosed: undefined;
  power: "suspend" | "resume";
  /**
   * A listener calls this function to hold the quit. `quit` looks at the result right after
   * telling the event, so a call made after an `await` comes too late.
   */
  quit: () => void;
}

const QUESTION_LIMIT = 2000;
/**
 * The longest that `exit` waits for the browser; after that the process ends anyway.
 */
const END_LIMIT = 4000;

/** Starts the browser, once for each process. That takes a while: see `Shell.started`. */
export async function startShell(options: ShellOptions): Promise<Shell> {
  const environment = options.environment ?? process.env;
  // This comes before the server and the profile, so an error here leaves nothing open.
  const program = checkSurroundings(environment, options.headless ?? false);
  const { name, version, packaged, folders, language } = options;
  const portuguese = () => language().startsWith("pt");
  const server = await serveFiles({
    [FRAME_HOST]: frameApp(name, options.icon, options.dark),
    [PAGE_HOST]: workbenchSite(resolve(options.pageFolder), options.dark),
  });
  const snap = snapFolder(program, environment);
  // A browser installed as a snap generally can't reach hidden folders in the home folder, so its
  // profile goes into the snap's own. With the snap folder `/home/u/snap/b` and the user data in
  // `/home/u/.config/app`, this gives `/home/u/snap/b/app/engine`.
  const profiles = join(snap ? join(snap, basename(folders.userData)) : folders.userData, "engine");
  const profile = await takeProfile(profiles, options.isTakenByOthers);
  const spelling = spellCheckerIn(join(profiles, "spelling.json"));
  const events = new Listeners<ShellEvents>();
  const channels = new ChannelTable();
  const theme = new ShellTheme();
  const windows = new Set<Window>();
  const partitions = new Map<string, Partition>();
  let workAreas: Rect[] = [];
  let keyBesideOne = "`";
  let pageIds = 0;

  // The language is read at each call, so a browser that replaces an earlier one takes up a
  // change. An undefined `spelling.language` means that the interface language decides; any other
  // value is passed on as it is.
  const startBrowser = (plain: boolean) =>
    startEngine({
      plain: plain || options.plain === true,
      program,
      environment,
      profile: profile.folder,
      port: server.port,
      features: options.features ?? [],
      languages: portuguese() ? ["pt-BR", "pt", "en-US", "en"] : ["en-US", "en"],
      spelling: spelling.language === undefined ? (portuguese() ? "pt-BR" : "en-US") : spelling.language,
      headless: options.headless ?? false,
      testing: options.testing ?? false,
    });
  const browser = new BrowserKeeper(startBrowser, {
    // Events replace the dark setting and the work areas as they come, while `keyBesideOne` is set
    // by the question alone.
    async frame(frame) {
      frame.on("dark", (dark) => {
        theme.systemDark = dark;
      });
      frame.on("workAreas", (areas) => {
        workAreas = areas;
      });
      // The three questions share one limit: if one fails or is late, none of the answers is used.
      const asked = Promise.all([frame.call("dark"), frame.call("workAreas"), frame.call("keyBesideOne")]);
      // If there is no answer, the last values stay.
      const answer = await within(asked, QUESTION_LIMIT, "Asking for the screens").catch(() => undefined);
      if (answer) [theme.systemDark, workAreas, keyBesideOne] = answer;
    },
    lost: () => windows.forEach((window) => void window.lose()),
    returned: () => windows.forEach((window) => void window.returnTo()),
    gaveUp: () => windows.forEach((window) => void window.end()),
  });
  // Stays false until the check is done. `started` waits for that check too, so the value is final
  // for a caller that has awaited it.
  let leftButtons = false;
  const learning = hasLeftButtons(environment).then((left) => {
    leftButtons = left;
  });
  const started = browser.started.then(
    () => learning,
    (error: Error) => {
      // Without a browser nothing else would free the server and the profile while the process
      // goes on.
      server.close();
      profile.release();
      throw new ShellStartError(error instanceof TookTooLong ? "too-slow" : "browser-failed", error.message);
    },
  );
  // An application that never opens a window needn't handle this error.
  started.catch(() => {});

  // Loaded while the browser starts.
  const { DesktopServices } = await import("./system/desktop-services.ts");
  // Gives undefined for a missing window and for one that has no frame at the moment, so callers
  // must expect both.
  const overlaysOf = (window: ShellWindow | undefined) => (window as Window | undefined)?.frame?.overlays;
  const menus = new ShellMenus(overlaysOf, () => theme.dark, spelling);
  const desktop = new DesktopServices({
    name,
    icon: options.icon,
    windows,
    overlaysOf,
    dark: () => theme.dark,
    portuguese,
    environment,
    headless: options.headless ?? false,
  });
  const host: WindowHost = {
    channels,
    theme,
    portuguese,
    // The first id is 1, and no id comes twice from the same shell.
    nextPageId: () => ++pageIds,
    openFrame: (bounds) => browser.openFrame(bounds),
    replaceBrowser: () => browser.replace(),
    workAreas: () => workAreas,
    chooseFiles: (several) => desktop.dialogs.openFiles(several),
    onKey: (press) => menus.press(press),
    onFocus: (window) => events.tell("focus", window),
    onClosed(window) {
      // Remove the window before counting: with two windows open, the first to close leaves a size
      // of 1 and tells nothing, the second leaves 0.
      windows.delete(window as Window);
      if (windows.size === 0) events.tell("allClosed", undefined);
    },
  };

  let browserEnd: Promise<void> | undefined;
  // The browser is ended once; later calls, such as the one in `exit`, get the same promise. The
  // profile is released after the end, because the browser uses its folder until then.
  const endBrowser = () => {
    browserEnd ??= browser.end().then(profile.release);
    return browserEnd;
  };
  let exiting = false;
  const exit = async (code: number): Promise<never> => {
    // A second caller gets a promise that never settles, so its code doesn't go on while the first
    // call is ending the process.
    if (exiting) return new Promise(() => {});
    exiting = true;
    // Without these listeners a signal has its default effect again, so a second Ctrl+C can end a
    // process that is slow to close.
    for (const signal of QUIT_SIGNALS) process.off(signal, quit);
    await desktop.close();
    // A browser that is still starting ends with this process.
    await within(endBrowser(), END_LIMIT, "The end of the browser").catch(() => {});
    server.close();
    // If the browser passed the limit, `endBrowser` hasn't released the profile yet.
    profile.release();
    // `process.exit` doesn't return, so the next line is reached only with a replaced
    // `endProcess`.
    (options.endProcess ?? process.exit)(code);
    return undefined as never;
  };
  const quit = async () => {
    if (exiting) return;
    desktop.end();
    // Listeners may store the positions of the windows, so read them first.
    await Promise.all([...windows].map((window) => window.readBounds()));
    let held = false;
    events.tell("quit", () => {
      held = true;
    });
    // A listener that held the quit must call `exit` itself when it is ready, since nothing here
    // resumes it.
    if (!held) await exit(0);
  };
  // Asks one window after another and stops at the first refusal, so later windows aren't asked.
  // With no windows the answer is true. `quit` doesn't call this; it is left to the application.
  const mayQuit = async () => {
    for (const window of windows) if (!(await window.mayClose())) return false;
    return true;
  };
  theme.onPaint(() => windows.forEach((window) => void window.paint()));
  desktop.watchPower((event) => events.tell("power", event));
  for (const signal of QUIT_SIGNALS) process.on(signal, quit);

  return {
    version,
    packaged,
    folders,
    titleBar: process.platform === "darwin" ? "inset" : "page",
    // A getter, because the value arrives after this object is returned; a plain property would
    // keep the initial false. The same holds for `keyBesideOne`.
    get leftButtons() {
      return leftButtons;
    },
    get keyBesideOne() {
      return keyBesideOne;
    },
    started,
    get home() {
      return browser.home;
    },
    channels,
    menus,
    theme,
    dialogs: desktop.dialogs,
    system: desktop.system,
    notifications: desktop.notifications,
    openWindow(wanted) {
      const window = new Window(host, wanted);
      windows.add(window);
      return window;
    },
    // A copy, so callers can loop over it while windows open and close.
    windows: () => [...windows],
    windowOf: (page) => [...windows].find((window) => window.page === page),
    partition(wanted) {
      // The same name gives the same object each time, so state kept in a partition is shared by
      // all who ask for it.
      const partition = partitions.get(wanted) ?? new ViewPartition(wanted, windows);
      partitions.set(wanted, partition);
      return partition;
    },
    workAreas: () => workAreas,
    createTray: (wanted) => desktop.createTray(wanted),
    hasTrayIcon: () => desktop.hasTrayIcon(),
    setBadge: (count) => desktop.setBadge(count),
    onPower: (listener) => events.on("power", listener),
    onAllWindowsClosed: (listener) => events.on("allClosed", listener),
    onFocus: (listener) => events.on("focus", listener),
    onSecondStart: (shows) => profile.onSecondStart(shows),
    onQuitRequest: (listener) => events.on("quit", listener),
    mayQuit,
    quit: () => void quit(),
    endBrowser,
    exit,
  };
}

function checkSurroundings(environment: NodeJS.ProcessEnv, headless: boolean): string {
  const program = findBrowser(environment);
  if (!program) throw new ShellStartError("no-browser", "No Chromium browser was found on the search path.");
  // With `||`, an empty `DISPLAY` counts as missing and `WAYLAND_DISPLAY` is tried next.
  const display = environment.DISPLAY || environment.WAYLAND_DISPLAY;
  // Other systems open windows without these variables, so they aren't checked there.
  if (process.platform === "linux" && !headless && !display) {
    throw new ShellStartError("no-display", "There is no display to open a window on.");
  }
  return program;
}
