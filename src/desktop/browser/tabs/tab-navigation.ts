import { isLoopbackHostname } from "../../../host/gateway/url-safety.ts";
import { type BrowserState, EMPTY_BROWSER_STATE } from "../../../shared/browser/browser-state.ts";
import { cutText } from "../../../shared/text/cut-text.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import type { TabView } from "../../../shell/contract.ts";
import { browserAddress, MAX_ADDRESS_LENGTH } from "../address.ts";
import type { BrowserHistory } from "../history.ts";
import { waitForLocalServer } from "../local-server.ts";

/** Pages that write their state into the address do so many times a second. */
const IN_PAGE_PAUSE_MS = 250;
const MAX_TEXT = 512;

interface NavigationOptions {
  history: Pick<BrowserHistory, "record" | "title">;
  /** The workbench's own address, which no page may show inside itself. */
  home: string;
  changed(): void;
}

/** Decides where one tab may go, and keeps its state true to what its page does. */
export class TabNavigation {
  state: BrowserState = { ...EMPTY_BROWSER_STATE };
  readonly #view: TabView;
  readonly #options: NavigationOptions;
  /** Rises with whatever replaces a navigation; only the one that holds the number may still change the state. */
  #number = 0;
  /** Ends the wait for a load that was replaced: the engine may never tell its end. */
  #letGo = () => {};
  /**
   * What the tab shows after a refused navigation. It stays until the events are through that such a navigation
   * still causes, so that they show neither a spinner nor an error.
   */
  #refusal: Partial<BrowserState> | null = null;
  /** A page stands in the tab, also while the state tells of an address that has not become one. */
  #hasPage = false;
  #visit: string | null = null;
  #lastInPage = 0;
  #inPage: { url: string; timer: NodeJS.Timeout } | undefined;

  constructor(view: TabView, options: NavigationOptions) {
    this.#view = view;
    this.#options = options;
    this.#follow();
  }

  /** Ends when the page has loaded, failed or was replaced; what became of it stands in the state. */
  async navigate(raw: unknown): Promise<void> {
    const number = this.#begin();
    const url = browserAddress(raw);
    if (!url) {
      const shown = typeof raw === "string" ? raw.trim().slice(0, MAX_ADDRESS_LENGTH) : "";
      this.#change({ url: shown, title: "", loading: false, ready: false, error: { code: "invalid-url" } });
      return;
    }
    this.#change({ url, title: "", loading: true, ready: false, error: null });
    const isCurrent = () => number === this.#number && !this.#view.page.destroyed;
    if (isLoopbackHostname(new URL(url).hostname)) {
      const outcome = await waitForLocalServer(new URL(url), isCurrent);
      if (outcome === "timeout") this.#fail("ERR_CONNECTION_TIMED_OUT");
      if (outcome !== "ready") return;
    }
    const replaced = new Promise<void>((resolve) => {
      this.#letGo = resolve;
    });
    try {
      await Promise.race([this.#view.page.load(url), replaced]);
      // Another place in the same page loads nothing, so nothing tells its end.
      if (isCurrent()) this.#change({ loading: false });
    } catch (error) {
      // A refused address has taken the number already.
      if (isCurrent()) this.#fail(errorMessage(error));
    }
  }

  go(direction: "back" | "forward"): void {
    if (direction === "back" && this.#isBehind()) {
      this.stop();
      return;
    }
    const { canGoBack, canGoForward } = this.#view.history;
    if (!(direction === "back" ? canGoBack : canGoForward)) return;
    this.#begin();
    this.#view.go(direction);
  }

  /** After a failure the address is tried anew, with all that belongs to a navigation. */
  reload(): void {
    const { ready, url } = this.state;
    if (!ready && url) {
      void this.navigate(url);
      return;
    }
    this.#begin();
    this.#view.page.reload();
  }

  /** What was not reached yet makes room for the page that stands there still, with all that is written in it. */
  stop(): void {
    this.#begin();
    const { page } = this.#view;
    page.stop();
    const url = this.#isBehind() && browserAddress(page.url);
    this.#change({
      loading: false,
      ...(url && { url, title: cutText(page.title, MAX_TEXT), ready: true, error: null }),
    });
  }

  dispose(): void {
    this.#begin();
    this.#dropInPage();
  }

  #begin(): number {
    this.#refusal = null;
    this.#letGo();
    return ++this.#number;
  }

  #isBehind = () => this.#hasPage && !this.state.ready;

  #follow(): void {
    const { page } = this.#view;
    const { history } = this.#options;
    page.guard({
      allow: ({ url, mainFrame }) => {
        if (!mainFrame) return !url.startsWith(new URL("/", this.#options.home).href);
        const isAllowed = url === "about:blank" || browserAddress(url) !== null;
        if (isAllowed) this.#refusal = null;
        else this.#refuse();
        return isAllowed;
      },
      newWindow: (url) => {
        if (browserAddress(url)) void this.navigate(url);
      },
    });
    page.on("loading", (loading) => {
      if (this.#showRefusal()) {
        if (!loading) this.#refusal = null;
      } else this.#change(loading ? { loading, error: null } : { loading });
    });
    page.on("committed", ({ url: address, mainFrame, sameDocument }) => {
      if (!mainFrame) return;
      const url = browserAddress(address);
      if (sameDocument) {
        if (url) this.#queueInPage(url);
        return;
      }
      this.#dropInPage();
      this.#hasPage = url !== null;
      if (!url) {
        // It stands there already, under no address that one could trust, such as "blob:".
        this.#begin();
        this.#change({
          url: address.slice(0, MAX_ADDRESS_LENGTH),
          title: "",
          loading: false,
          ready: false,
          error: { code: "invalid-url" },
        });
        return;
      }
      this.#refusal = null;
      this.#lastInPage = 0;
      this.#visit = history.record(url, "");
      this.#change({ url, ready: true, error: null });
    });
    page.on("title", (title) => {
      if (this.#refusal) return;
      history.title(this.#visit, title);
      this.#change({ title: cutText(title, MAX_TEXT) });
    });
    page.on("loadFailed", ({ code, description, url, mainFrame }) => {
      if (!mainFrame) return;
      if (code === -3) {
        if (this.#showRefusal()) this.#refusal = null;
      } else {
        this.#hasPage = false;
        this.#fail(description, url);
      }
    });
    page.on("rendererGone", ({ reason }) => {
      this.#hasPage = false;
      this.#refusal = null;
      const error = { code: "crashed", description: cutText(reason, MAX_TEXT) } as const;
      this.#change({ loading: false, ready: false, error });
    });
  }

  /** A tab that shows a page stays on it. */
  #refuse(): void {
    this.#begin();
    const { canGoBack, canGoForward, ...shown } = this.state;
    this.#refusal = shown.ready
      ? { ...shown, loading: false }
      : { ...shown, title: "", loading: false, error: { code: "invalid-url" } };
    this.#showRefusal();
  }

  #showRefusal(): boolean {
    if (this.#refusal) this.#change(this.#refusal);
    return this.#refusal !== null;
  }

  #fail(reason: string, url = ""): void {
    this.#refusal = null;
    const description = cutText(reason.replace(/^net::/, ""), MAX_TEXT);
    const error = { code: "load-failed", ...(description && { description }) } as const;
    this.#change({
      url: (url || this.state.url).slice(0, MAX_ADDRESS_LENGTH),
      ...{ loading: false, ready: false, error },
    });
  }

  #queueInPage(url: string): void {
    const sinceLast = Date.now() - this.#lastInPage;
    if (sinceLast >= IN_PAGE_PAUSE_MS) {
      this.#commitInPage(url);
      return;
    }
    this.#inPage ??= {
      url,
      timer: setTimeout(
        () => this.#inPage && this.#commitInPage(this.#inPage.url),
        IN_PAGE_PAUSE_MS - sinceLast,
      ),
    };
    this.#inPage.timer.unref();
    this.#inPage.url = url;
  }

  #commitInPage(url: string): void {
    this.#dropInPage();
    this.#refusal = null;
    this.#lastInPage = Date.now();
    this.#visit = this.#options.history.record(url, this.state.title);
    this.#change({ url, ready: true, error: null });
  }

  #dropInPage(): void {
    clearTimeout(this.#inPage?.timer);
    this.#inPage = undefined;
  }

  #change(patch: Partial<BrowserState>): void {
    this.state = { ...this.state, ...this.#view.history, ...patch };
    this.state.canGoBack ||= this.#isBehind();
    this.#options.changed();
  }
}
