import { isLoopbackHostname } from "../../../host/gateway/url-safety.ts";
import { type BrowserState, EMPTY_BROWSER_STATE } from "../../../shared/browser/browser-state.ts";
import { cutText } from "../../../shared/text/cut-text.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import type { Remove, TabView } from "../../../shell/contract.ts";
import { browserAddress, MAX_ADDRESS_LENGTH } from "../address.ts";
import type { BrowserHistory } from "../history.ts";
import { waitForLocalServer } from "../local-server.ts";

/** Some pages write their state into the address many times a second. */
const IN_PAGE_PAUSE_MS = 250;
const MAX_TEXT = 512;
/** The person is asked about unsaved text when another document is about to be fetched, and only then. */
const ELSEWHERE = "https://closing.invalid/";

interface NavigationOptions {
  history: Pick<BrowserHistory, "record" | "title">;
  /** The workbench's own address, which no tab may show. */
  home: string;
  changed(): void;
}

/** Checks where a tab may go, and keeps its state in step with its page. */
export class TabNavigation {
  state: BrowserState = { ...EMPTY_BROWSER_STATE };
  readonly #view: TabView;
  readonly #options: NavigationOptions;
  /** Increased whenever a navigation is replaced; only the one with the present number may change the state. */
  #number = 0;
  /** Ends the wait for a replaced load, whose end the engine may never report. */
  #letGo = () => {};
  /**
   * The state shown after a refused navigation. It is kept until the events that the refused navigation still causes
   * are over, so that they show neither progress nor an error.
   */
  #refusal: Partial<BrowserState> | null = null;
  /** Whether the tab contains a page, even while the state shows an address that was not loaded. */
  #hasPage = false;
  /** The tab is about to close: what its page reports from now on changes nothing. */
  #isLeaving = false;
  #visit: string | null = null;
  #lastInPage = 0;
  #inPage: { url: string; timer: NodeJS.Timeout } | undefined;

  constructor(view: TabView, options: NavigationOptions) {
    this.#view = view;
    this.#options = options;
    this.#follow();
  }

  /** Settles when the page has loaded, failed or was replaced; the state tells the result. */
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
      // A link within the same page loads nothing, so no event reports the end.
      if (isCurrent()) this.#change({ loading: false });
    } catch (error) {
      // After a refusal the number has changed already.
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

  /** Reloads the page; after a failure, navigates to the address again. */
  reload(): void {
    const { ready, url } = this.state;
    if (!ready && url) {
      void this.navigate(url);
      return;
    }
    this.#begin();
    this.#view.page.reload();
  }

  /** Stops loading. The page still in the tab is shown again, with the text written in it. */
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

  /** Leaves the page, so that the tab can be closed. False when the person keeps the text written in it. */
  async leave(): Promise<boolean> {
    // The question is still open.
    if (this.#isLeaving) return false;
    if (!this.#hasPage) return true;
    this.#isLeaving = true;
    const { page } = this.#view;
    let ends: Remove[] = [];
    const isLeft = await new Promise<boolean>((settle) => {
      const leave = () => settle(true);
      ends = [
        page.on("kept", () => settle(false)),
        // Until the person has answered, the page goes on working: its frames may load, and its address may change.
        page.on("navigationStart", ({ mainFrame, sameDocument }) => mainFrame && !sameDocument && leave()),
        page.on("destroyed", leave),
      ];
      page.load(ELSEWHERE).then(leave, leave);
    });
    for (const end of ends) end();
    return isLeft;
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
        // The page is loaded already, but has an address that can't be trusted, such as "blob:".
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
    page.on("kept", () => {
      this.#isLeaving = false;
      this.stop();
    });
    page.on("rendererGone", ({ reason }) => {
      this.#hasPage = false;
      this.#refusal = null;
      const error = { code: "crashed", description: cutText(reason, MAX_TEXT) } as const;
      this.#change({ loading: false, ready: false, error });
    });
  }

  /** Refuses a navigation; the tab stays on its page. */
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
    if (this.#isLeaving) return;
    this.state = { ...this.state, ...this.#view.history, ...patch };
    this.state.canGoBack ||= this.#isBehind();
    this.#options.changed();
  }
}
