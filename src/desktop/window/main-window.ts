import { t } from "../../shared/language/ui-language.ts";
import { SHELL_CHANNEL } from "../../shared/protocol/ipc-protocol.ts";
import type { ShellEvent } from "../../shared/protocol/shell-protocol.ts";
import type { DesktopSettings } from "../../shared/settings/settings.ts";
import type { ShellIntent } from "../../shared/shortcuts/shell-intent.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import type { Page, Shell, ShellWindow } from "../../shell/contract.ts";
import type { ShellWindows } from "../activity/shell-controller.ts";
import { linkTarget } from "./links.ts";
import { applySpellCheckerLanguage } from "./spell-checker.ts";
import { MIN_HEIGHT, MIN_WIDTH, readWindowBounds, writeWindowBounds } from "./window-bounds.ts";

const MAX_PENDING_INTENTS = 32;
/** A page that goes down at every load must not keep the machine busy. */
const RELOAD_AFTER_MS = 500;

/** The page's title bar, from the last of its menu names on. They make room for buttons at the left. */
const TITLE_BAR = { left: 340, height: 32 };
const LEFT_BUTTONS = 132;

interface MainWindowOptions {
  shell: Shell;
  /** Text of the script that runs before the page's own. */
  bridgeScript: string;
  settings(): DesktopSettings;
  /** Addresses of live previews and app views: the only ones that a frame inside the page may show. */
  isFrameAllowed(url: string): boolean;
  onFocus(): void;
  onBlur(): void;
  /** No session is on screen any more. */
  onClosed(): void;
}

/** The one window that shows the workbench page; it may be closed and opened again. */
export class MainWindow implements ShellWindows {
  readonly #options: MainWindowOptions;
  readonly #shell: Shell;
  #window: ShellWindow | undefined;
  #isPageReady = false;
  #intents: ShellIntent[] = [];
  #unseen = 0;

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
      // The page subscribes in its first turn; what it is told comes after that.
      else setTimeout(() => this.#flushIntents(window), 0);
    });
    page.on("loadFailed", ({ mainFrame, description }) => {
      if (mainFrame) console.error("[desktop] could not load the app document:", description);
    });
    page.on("rendererGone", ({ reason }) => {
      if (reason !== "crashed") return;
      console.error("[desktop] the page went down and is loaded again");
      setTimeout(() => page.reload(), RELOAD_AFTER_MS);
    });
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
      // It takes its time to go. Whoever asks for the window meanwhile gets another one.
      leave();
    });
    window.on("closed", () => {
      leave();
      if (!this.#window) this.#options.onClosed();
    });
    this.#applySpellChecker();
  }

  /** Keeps a page of the workbench where it is. */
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

  /** The window as the shell knows it, while it is open. */
  get shellWindow(): ShellWindow | undefined {
    return this.#window;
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

  /** Brings the window forward and tells its page, once there is one to tell. */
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
