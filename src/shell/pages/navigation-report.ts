import type { Protocol } from "devtools-protocol";
import type { NavigationRules, PageEvents } from "../contract.ts";
import type { Session } from "../engine/connection.ts";
import { type Credentials, guardDocuments, hostOf } from "./navigation-guard.ts";

export interface PageQuestion {
  /**
   * "beforeunload" asks whether unsaved text in the page may be lost; "login" asks for a name and a password, one on
   * each line of the answer; "resend" asks whether a form may be sent again; "download" only tells that files can't be
   * downloaded, "print" that pages can't be printed, and "refused" that the site whose name is the text can't be opened.
   */
  kind: Protocol.Page.DialogType | "download" | "login" | "print" | "refused" | "resend";
  site: string;
  text: string;
  field: string;
}

/** The requests that a site's page can make. */
export interface SiteRequests {
  /** Returns the entered text, "" for a plain yes, or null. */
  question(question: PageQuestion): Promise<string | null>;
  /** The name and password that the person has entered for this site. */
  login(site: string): Credentials | undefined;
}

interface ReportOptions {
  tell<E extends keyof PageEvents>(event: E, value: PageEvents[E]): void;
  rules(): NavigationRules | undefined;
  /** The page's present address. */
  url(): string;
  /**
   * Settles before the page reports a new document or address, or the end of a load. It may stop early when the
   * report isn't the latest any more.
   */
  beforeTelling?: ((url: string, isLatest: () => boolean) => Promise<void>) | undefined;
  /** The site that a frame's scripts belong to; "" if they belong to none. */
  siteOf(frameId: string): string;
  /** Absent for the workbench's own pages. */
  site?: SiteRequests | undefined;
}

export const ABORTED = "net::ERR_ABORTED";
export const FAILED = "net::ERR_FAILED";

/** Follows a page's navigations, asks whether they are allowed, and reports them in the engine's order. */
export class NavigationReport {
  readonly #options: ReportOptions;
  /** Called at the end of a load, with the engine's message if it failed. */
  readonly #settled = new Set<(failure: string | undefined) => void>();
  /** Navigations that were not reported yet, by frame. */
  readonly #starts = new Map<string, PageEvents["navigationStart"]>();
  #order: Promise<unknown> = Promise.resolve();
  /** The number of reports that `beforeTelling` was needed for. */
  #moves = 0;
  #mainFrame = "";
  /** The address of the present document. */
  #shown = "";
  /** The main frame fetches its present document again. */
  #isReloading = false;
  /** Set when the page that is being left has reported unsaved text. */
  #askToLeave: (() => Promise<string | null>) | undefined;

  constructor(options: ReportOptions) {
    this.#options = options;
  }

  /** Settles when all events so far have been reported. */
  get told(): Promise<unknown> {
    return this.#order;
  }

  /** Settles at the end of the next load. */
  nextEnd(): Promise<string | undefined> {
    return new Promise((resolve) => void this.#settled.add(resolve));
  }

  settle(failure?: string): void {
    for (const resolve of this.#settled) resolve(failure);
    this.#settled.clear();
  }

  fail(description: string, url: string): void {
    const code = description === ABORTED ? -3 : -2;
    this.#options.tell("loadFailed", { code, description, url, mainFrame: true });
  }

  /** Events after a commit wait until the commit is reported, so that the engine's order is kept. */
  tellInOrder<E extends keyof PageEvents>(event: E, value: PageEvents[E]): void {
    const { beforeTelling, tell, url } = this.#options;
    if (!beforeTelling) {
      tell(event, value);
      return;
    }
    if (event === "committed" || value === false) {
      const moved = event === "committed" ? (value as PageEvents["committed"]) : undefined;
      const urlOf = () => (moved?.mainFrame ? moved.url : url());
      const number = ++this.#moves;
      const isLatest = () => number === this.#moves;
      this.#order = this.#order.then(() => beforeTelling(urlOf(), isLatest)).catch(() => {});
    }
    this.#order = this.#order.then(() => tell(event, value));
  }

  guard(session: Session): void {
    const { rules, site, tell } = this.#options;
    guardDocuments(session, {
      allow: async ({ url, frameId, redirect, sends }) => {
        const mainFrame = frameId === this.#mainFrame;
        const ask = this.#askToLeave;
        this.#askToLeave = undefined;
        if (!(rules()?.allow({ url, mainFrame, redirect }) ?? true)) {
          const text = mainFrame ? hostOf(url) : "";
          // Otherwise a click on the link would seem to do nothing.
          if (text) void site?.question({ kind: "refused", site: this.#site(), text, field: "" });
          return false;
        }
        const resend = { kind: "resend", site: this.#site(), text: "", field: "" } as const;
        const askToResend =
          mainFrame && sends && this.#isReloading && !redirect ? () => site?.question(resend) : undefined;
        for (const question of [ask, askToResend]) {
          if (!question || typeof (await question()) === "string") continue;
          if (mainFrame) tell("kept", undefined);
          return false;
        }
        this.#tellStart(frameId);
        return true;
      },
      // Only for the main frame: a frame of another site would ask under this site's name.
      login: (origin, frameId) => (frameId === this.#mainFrame ? site?.login(origin) : undefined),
      refusedFile: () => this.refuse("download"),
    });
  }

  /** Tells the person that the file isn't downloaded or the page isn't printed: the engine refuses both silently. */
  refuse(kind: "download" | "print"): void {
    void this.#options.site?.question({ kind, site: this.#site(), text: "", field: "" });
  }

  follow(session: Session, mainFrame: string): void {
    this.#mainFrame = mainFrame;
    const { rules, site } = this.#options;
    const tell = this.tellInOrder.bind(this);
    const failures = new Map<string, string>();
    let started = { loader: "", url: "" };
    if (site) {
      // Only these events contain the error's message. The workbench's own pages don't need them.
      session.tell("Network.enable", { maxTotalBufferSize: 0, maxResourceBufferSize: 0 });
      session.on("Network.loadingFailed", ({ requestId, errorText, type }) => {
        if (type !== "Document") return;
        failures.set(requestId, errorText);
        if (errorText === ABORTED && requestId === started.loader) this.fail(errorText, started.url);
      });
      this.#hearQuestions(session, site);
    }
    session.on("Page.frameStartedNavigating", ({ frameId, url, loaderId, navigationType }) => {
      if (frameId === mainFrame) {
        started = { loader: loaderId, url };
        this.#isReloading = navigationType.startsWith("reload");
      }
      const sameDocument = navigationType.endsWith("ameDocument");
      this.#starts.set(frameId, { url, mainFrame: frameId === mainFrame, sameDocument });
      // A refused navigation must never be reported as started, so the rules are asked first.
      if (!rules() || sameDocument || !/^https?:/.test(url)) this.#tellStart(frameId);
    });
    session.on("Page.frameNavigated", ({ frame }) => {
      // A page restored from the history isn't fetched, so its start was not reported yet.
      this.#tellStart(frame.id);
      const isMain = frame.id === mainFrame;
      const url = frame.url + (frame.urlFragment ?? "");
      if (frame.unreachableUrl) {
        if (!site) return;
        const description = failures.get(frame.loaderId) ?? FAILED;
        tell("loadFailed", { code: -2, description, url: frame.unreachableUrl, mainFrame: isMain });
        return;
      }
      failures.clear();
      if (isMain) {
        this.#shown = url;
        this.#askToLeave = undefined;
      }
      tell("committed", { url, mainFrame: isMain, sameDocument: false });
    });
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      tell("committed", { url, mainFrame: frameId === mainFrame, sameDocument: true });
    });
    let loading = false;
    session.on("Page.frameStartedLoading", ({ frameId }) => {
      // The engine sends this event for the request and again for the document.
      if (frameId === mainFrame && !loading) tell("loading", true);
      loading ||= frameId === mainFrame;
    });
    session.on("Page.frameStoppedLoading", ({ frameId }) => {
      if (frameId !== mainFrame || !loading) return;
      loading = false;
      tell("loading", false);
      this.settle();
    });
    session.on("Page.windowOpen", ({ url }) => rules()?.newWindow(url));
    // A link that was clicked with Ctrl, Shift or the middle button opens none, and is only told of here.
    session.on("Page.frameRequestedNavigation", ({ url, disposition }) => {
      if (disposition === "newTab" || disposition === "newWindow") rules()?.newWindow(url);
    });
  }

  #hearQuestions(session: Session, { question }: SiteRequests): void {
    session.on("Page.javascriptDialogOpening", async (opened) => {
      const { type, message, defaultPrompt = "", url, frameId } = opened;
      const ask = (site: string) => question({ kind: type, site, text: message, field: defaultPrompt });
      if (type === "beforeunload") {
        // A view doesn't wait for this answer, so the question is asked later, before the next document is fetched.
        const site = this.#site();
        this.#askToLeave = () => ask(site);
        return;
      }
      // The question of a frame that belongs to no site would look like the application's own.
      const site = this.#options.siteOf(frameId) || hostOf(url);
      const answer = site === "" ? null : await ask(site);
      const accepted = typeof answer === "string" ? { accept: true, promptText: answer } : { accept: false };
      session.tell("Page.handleJavaScriptDialog", accepted);
    });
  }

  #site = () => hostOf(this.#shown);

  #tellStart(frameId: string): void {
    const start = this.#starts.get(frameId);
    this.#starts.delete(frameId);
    if (start) this.tellInOrder("navigationStart", start);
  }
}
