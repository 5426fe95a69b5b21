import { t } from "../../shared/language/ui-language.ts";
import { SHELL_CHANNEL } from "../../shared/protocol/ipc-protocol.ts";
import type { ShellEvent } from "../../shared/protocol/shell-protocol.ts";
import type { DesktopSettings } from "../../shared/settings/settings.ts";
import type { ShellIntent } from "../../shared/shortcuts/shell-intent.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import type { Page, Shell, ShellWindow } from "../../shell/contract.ts";
import type { ShellWindows } from "../activity/surfaces.ts";
import { linkTarget } from "./links.ts";
import { applySpellCheckerLanguage } from "./spell-checker.ts";
import { MIN_HEIGHT, MIN_WIDTH, readWindowBounds, writeWindowBounds } from "./window-bounds.ts";

const MAX_PENDING_INTENTS = 32;
/** The pause before reloading a crashed page, so that one that always crashes does not keep the machine busy. */
const RELOAD_AFTER_MS = 500;

/** A page that crashes again within this time probably does so because of what it shows. */
const SOON_MS = 60_000;

/** The free area in the page's title bar, right of its menus. Buttons at the left move the menus. */
const TITLE_BAR = { left: 340, height: 32 };
const LEFT_BUTTONS = 132;

interface MainWindowOptions {
  shell: Shell;
  /** The text of the script that runs before the page's own. */
  bridgeScript: string;
  settings(): DesktopSettings;
  /** Whether a frame inside the page may show this address: only those of previews and app views. */
  isFrameAllowed(url: string): boolean;
  /** The page hangs or keeps crashing, or has recovered. */
  onStuck(isStuck: boolean): void;
  onFocus(): void;
  onBlur(): void;
  /** Called when the window is closed and no session is visible any more. */
  onClosed(): void;
}

/** The window that shows the workbench page. It may be closed and opened again. */
export class MainWindow implements ShellWindows {
  readonly #options: MainWindowOptions;
  readonly #shell: Shell;
  #window: ShellWindow | undefined;
  #isPageReady = false;
  #intents: ShellIntent[] = [];
  #unseen = 0;
  #crashedAt = Number.NEGATIVE_INFINITY;

  constructor(options: MainWindowOptions) {
    this.#options = options;
    this.#shell = options.shell;
  }

  open(): void {
    const { folders, home } = this.#shell;
    const window = this.#shell.openWindow({
      url: home,
      bridge: this.#options.bridgeScript,
      bounds: readWindowBounds(folders.userData, this.#shell.workAreas()),
      minWidth: MIN_WIDTH,
      minHeight: MIN_HEIGHT,
      kind: "main",
      ...(this.#shell.titleBar === "page" && {
        strip: { ...TITLE_BAR, left: TITLE_BAR.left + (this.#shell.leftButtons ? LEFT_BUTTONS : 0) },
      }),
    });
    this.#window = window;
    this.#isPageReady = false;
    const { page } = window;
    this.guard(page);
    page.on("loading", (loading) => {
      if (this.#window !== window) return;
      if (loading) this.#isPageReady = false;
      // Later, since the page subscribes in its first tick.
      else setTimeout(() => this.#flushIntents(window), 0);
    });
    page.on("loadFailed", ({ mainFrame, description }) => {
      if (mainFrame) console.error("[desktop] could not load the app document:", description);
    });
    page.on("rendererGone", ({ reason }) => {
      if (this.#window === window) this.#isPageReady = false;
      if (reason !== "crashed") return;
      console.error("[desktop] the page went down and is loaded again");
      if (performance.now() - this.#crashedAt < SOON_MS) this.#options.onStuck(true);
      this.#crashedAt = performance.now();
      setTimeout(() => page.reload(), RELOAD_AFTER_MS);
    });
    page.on("unresponsive", () => this.#options.onStuck(true));
    page.on("responsive", () => this.#options.onStuck(false));
    window.on("fullScreen", () => this.#send({ kind: "full-screen", fullScreen: window.fullScreen }));
    window.on("focus", () => {
      this.#applySpellChecker();
      this.#options.onFocus();
    });
    window.on("blur", () => this.#options.onBlur());
    const leave = () => {
      if (this.#window !== window) return;
      this.#window = undefined;
      this.#isPageReady = false;
    };
    window.on("close", () => {
      writeWindowBounds(folders.userData, window.bounds);
      // The window closes slowly: a request for one meanwhile opens another.
      leave();
    });
    window.on("closed", () => {
      leave();
      if (!this.#window) this.#options.onClosed();
    });
    this.#applySpellChecker();
  }

  /** Prevents a page of the workbench from navigating elsewhere. */
  guard(page: Page): void {
    page.guard({
      allow: ({ url, mainFrame }) => {
        const allowed = mainFrame ? isHome(url, this.#shell.home) : this.#options.isFrameAllowed(url);
        if (!allowed) console.error("[desktop] blocked navigation to", url);
        return allowed;
      },
      newWindow: (url) => this.#openLink(url),
    });
  }

  /** The shell's object for the window, while it is open. */
  get shellWindow(): ShellWindow | undefined {
    return this.#window;
  }

  /** Whether the person sees the page. The window may still be opening, or wait for another browser. */
  get isPageReady(): boolean {
    return this.#isPageReady;
  }

  activateApp(): void {
    const window = this.#window;
    if (!window || window.destroyed) {
      this.open();
      return;
    }
    if (window.minimized) window.restore();
    window.show();
    window.focus();
  }

  isAppActive(): boolean {
    return this.#shell.windows().some((window) => window.focused);
  }

  /** Brings the window to the front and sends the intent to its page, as soon as there is one. */
  sendIntent(intent: ShellIntent): void {
    this.activateApp();
    if (this.#isPageReady) {
      this.#send({ kind: "intent", intent });
      return;
    }
    this.#intents = [...this.#intents, intent].slice(-MAX_PENDING_INTENTS);
  }

  showUnseen(count: number): void {
    if (process.platform !== "win32") this.#shell.setBadge(count);
    else if (count > this.#unseen) this.#window?.flash();
    this.#unseen = count;
  }

  saveBounds(): void {
    if (this.#window && !this.#window.destroyed) {
      writeWindowBounds(this.#shell.folders.userData, this.#window.bounds);
    }
  }

  #flushIntents(window: ShellWindow): void {
    if (this.#window !== window || window.destroyed || window.page.destroyed) return;
    this.#isPageReady = true;
    for (const intent of this.#intents.splice(0)) this.#send({ kind: "intent", intent });
  }

  #send(event: ShellEvent): void {
    const page = this.#window?.page;
    if (page && !page.destroyed) page.send(SHELL_CHANNEL, event);
  }

  #openLink(address: string): void {
    const target = linkTarget(address, this.#options.settings());
    switch (target.where) {
      case "refused":
        console.error("[desktop] refused to open", address);
        return;
      case "built-in":
        this.sendIntent({ kind: "openBrowser", url: target.url });
        return;
      case "system":
        this.#shell.system.openAddress(target.url).then(
          (opened) => opened || this.#tellUnopened(target.url),
          (error) => {
            console.error("[desktop] could not open the browser:", errorMessage(error));
            this.#tellUnopened(target.url);
          },
        );
        return;
      default:
    }
  }

  #tellUnopened(url: string): void {
    const title = t("O link não abriu", "The link did not open");
    const text = t(
      `O sistema não tem um navegador padrão que abra ${url}`,
      `The system has no default browser that opens ${url}`,
    );
    void this.#shell.dialogs.message({ title, text, ...(this.#window && { over: this.#window }) });
  }

  #applySpellChecker(): void {
    applySpellCheckerLanguage(this.#shell.menus.spellChecker, this.#options.settings().language);
  }
}

function isHome(url: string, home: string): boolean {
  return url.split("#", 1)[0]?.split("?", 1)[0] === home;
}
