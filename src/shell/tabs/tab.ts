import type { KeyPress, Rect, Remove, ShellWindow, TabDebugger, TabPicture, TabView } from "../contract.ts";
import type { Session } from "../engine/connection.ts";
import type { Frame } from "../frame/frame.ts";
import type { ViewPlace } from "../frame/frame-page.ts";
import { scriptText } from "../frame/surrounding.ts";
import { addScript, WORLD } from "../pages/channels.ts";
import { type ChooseFiles, guardFileDialog } from "../pages/file-dialogs.ts";
import { withholdKeys } from "../pages/keys.ts";
import { type Credentials, hostOf } from "../pages/navigation-guard.ts";
import type { PageQuestion } from "../pages/navigation-report.ts";
import { ShellPage, type StrayPress, type View } from "../pages/shell-page.ts";
import { pause, within } from "../waiting.ts";
import { ViewDebugger } from "./view-debugger.ts";

interface TabOptions {
  id: number;
  window: ShellWindow & {
    readonly page: ShellPage;
    readonly tabs: Set<Tab>;
    readonly typist: ShellPage | undefined;
  };
  partition: string;
  onFocus(): void;
  onKey(press: KeyPress): void;
  chooseFiles: ChooseFiles;
  /** Shows a question over the window. Returns false when the person wants no more of them. */
  ask(question: PageQuestion, isRepeated: boolean): Promise<string | null | false>;
}

/** The size for which the page is laid out; it is drawn smaller by `scale`. */
export interface PageSize {
  width: number;
  height: number;
  scale: number;
}

type State = ViewPlace["state"];

const CAPTURE_LIMIT = 10_000;
const HISTORY_ATTEMPTS = 5;
const HISTORY_PAUSE = 20;
/** How often the history is read in the long run, and how many times in a row without waiting. */
const HISTORY_EVERY = 200;
const HISTORY_AT_ONCE = 10;
const FOCUS_PAUSE = 100;
/** A view that isn't drawn never answers, so stop waiting after this time. */
const TAKE_LIMIT = 500;
const ASKING_LIMIT = 1000;
const PUT_AWAY_AFTER = 30_000;
const KEYS_AGAIN_AFTER = 2000;

/** Runs in a tab's page: asks it, as the engine does, whether it may be left, without leaving it. */
function asksToStay(): boolean {
  interface Leaving {
    returnValue: string;
    readonly defaultPrevented: boolean;
    initEvent(type: string, bubbles: boolean, cancelable: boolean): void;
  }
  interface Inside extends ArrayLike<Inside> {
    readonly document: { createEvent(kind: string): Leaving };
    dispatchEvent(event: Leaving): boolean;
  }
  const asks = (window: Inside): boolean => {
    try {
      const event = window.document.createEvent("BeforeUnloadEvent");
      event.initEvent("beforeunload", false, true);
      window.dispatchEvent(event);
      return event.defaultPrevented || event.returnValue !== "" || Array.from(window).some(asks);
    } catch {
      // Frames of other sites are asked by themselves.
      return false;
    }
  };
  const { navigator } = globalThis as unknown as {
    navigator: { userActivation: { hasBeenActive: boolean } };
  };
  return navigator.userActivation.hasBeenActive && asks(globalThis as unknown as Inside);
}

export class Tab implements TabView {
  readonly page: ShellPage;
  readonly partition: string;
  history = { canGoBack: false, canGoForward: false };
  readonly #window: TabOptions["window"];
  #frame: Frame | undefined;
  #view: (View & { id: string }) | undefined;
  #bounds: Rect | undefined;
  #state: State = "hidden";
  #pageSize: PageSize | undefined;
  #restored = false;
  #putAway: NodeJS.Timeout | undefined;
  #keysLater: NodeJS.Timeout | undefined;
  #keysAgainAt = 0;
  #rule: string | undefined;
  #pressed: (press: KeyPress) => void = () => {};
  /** The time up to which the history's readings so far are worth it. */
  #historyTime = 0;
  readonly #stopFollowing: Remove;
  #loan: Promise<() => Promise<unknown>> | undefined;
  #borrowers = 0;
  #driver: Session | undefined;
  /** Whether the person has been in the document, so that text in it may be theirs. */
  #isVisited = false;
  #strays: StrayPress[] = [];
  /** The number of questions from the page since the application's last navigation. */
  #questions = 0;
  /** The kinds of questions that stand over the window: of each kind there is one at a time, or they would pile up. */
  readonly #asking = new Set<PageQuestion["kind"]>();
  /** The kinds of questions that the person wants no more of. */
  readonly #silenced = new Set<PageQuestion["kind"]>();
  /** Whether the application is starting a navigation now. */
  #isLed = false;
  /** A site that requires a sign-in. The question waits until the person is in the page. */
  #lockedSite: string | undefined;
  #credentials: (Credentials & { site: string }) | undefined;

  constructor(options: TabOptions) {
    this.#window = options.window;
    this.partition = options.partition;
    this.page = new ShellPage({
      id: options.id,
      onFocus: () => {
        this.#isVisited ||= this.page.focused;
        if (this.#driver && !this.page.focused) this.#pretend(true);
        // The keyboard comes back from outside of the window's pages, such as from the engine's question.
        const returns = this.page.focused && this.#window.typist === this.page;
        if (returns) this.#keysAgainAt = performance.now() + KEYS_AGAIN_AFTER;
        this.#offerKeys();
        options.onFocus();
        void this.#logIn(options.ask);
      },
      onKey: (press) => options.onKey(press),
      onWithheld: (press) => this.#pressed(press),
      onStray: (press) => this.keep(press) || this.#window.typist?.press(press),
      onTaken: () => {
        if (!this.#driver) return;
        this.#pretend(false);
        this.page.setFocused(true);
      },
      onLed: () => {
        this.#questions = 0;
        this.#silenced.clear();
        this.#isLed = true;
      },
      site: {
        question: (question) => this.#answer(question, options.ask),
        login: (site) => {
          const known = this.#credentials;
          this.#credentials = undefined;
          if (known?.site === site) return known;
          this.#lockedSite = site;
          return undefined;
        },
      },
      beforeTelling: (url, isLatest) => this.#readHistory(url, isLatest),
      prepareFrame: (session) => {
        this.#addRule(session);
        guardFileDialog(session, options.chooseFiles, () => this.page.focused);
      },
    });
    this.page.on("committed", ({ mainFrame, sameDocument }) => {
      if (!mainFrame || sameDocument) return;
      this.#isLed = false;
      this.#isVisited = this.page.focused;
    });
    this.page.on("loading", (isLoading) => isLoading || this.#logIn(options.ask));
    this.#stopFollowing = options.window.on("resize", () => this.#state === "painted" && this.#place());
  }

  /** The page size that the agent has set, if any. */
  get pageSize(): PageSize | undefined {
    return this.#pageSize;
  }

  set pageSize(size: PageSize | undefined) {
    this.#pageSize = size;
    this.#place();
  }

  /** Creates the tab's view in a frame page. */
  async stand(frame: Frame): Promise<void> {
    this.#frame = frame;
    const view = await frame.addView(this.partition).catch(() => undefined);
    if (!view) {
      // If the window has closed meanwhile, it will return with another frame. Without frame pages there are no tabs.
      if (frame.engine.plain) this.close();
      return;
    }
    if (this.page.destroyed || this.#frame !== frame) {
      frame.tell("removeView", view.id);
      return;
    }
    this.#view = view;
    this.#place();
    // The engine forgets it with each new document.
    view.session.on("Page.frameNavigated", ({ frame }) => frame.parentId === undefined && this.#offerKeys());
    await this.page.attach(view);
  }

  /**
   * Lets the page ask for passkeys and security keys only while the person is in it, since the engine asks over the
   * whole window and takes the keyboard. At other times the page finds a computer without any. After such a question
   * the next has to wait, so that the person can leave a page that asks without end.
   */
  #offerKeys(): void {
    clearTimeout(this.#keysLater);
    const session = this.#view?.session;
    const wait = this.#keysAgainAt - performance.now();
    if (this.page.focused && wait <= 0) {
      session?.tell("WebAuthn.disable");
      return;
    }
    session?.tell("WebAuthn.enable", { enableUI: false });
    if (this.page.focused) this.#keysLater = setTimeout(() => this.#offerKeys(), wait).unref();
  }

  setBounds(bounds: Rect): void {
    this.#bounds = bounds;
    this.#place();
  }

  setState(state: State): void {
    // A minimized window isn't drawn, and only what has been drawn can be clicked.
    if (state === "painted" && this.#state === "hidden" && this.#window.minimized) {
      this.#restored = true;
      this.#window.restore();
    }
    clearTimeout(this.#putAway);
    if (state === "hidden" && this.#restored) {
      // Restoring a window takes the keyboard from whatever the person is doing, so it stays open for a while in case
      // more actions follow.
      this.#putAway = setTimeout(() => {
        this.#restored = false;
        this.#window.minimize();
      }, PUT_AWAY_AFTER).unref();
    }
    if (state === "shown") this.#restored = false;
    // A hidden view would keep the keyboard.
    if (state !== "shown" && this.page.focused) this.#window.page.focus();
    this.#state = state;
    this.#place();
  }

  /**
   * Protocol input goes to the view with the window's keyboard, and a press takes the keyboard along. So the tab
   * borrows the keyboard for that moment, without the other page noticing.
   */
  async withKeyboard<T>(act: () => Promise<T>): Promise<T> {
    if (this.page.focused) return act();
    this.#borrowers++;
    this.#loan ??= this.#borrow();
    const giveBack = await this.#loan;
    try {
      return await act();
    } finally {
      this.#borrowers--;
      if (this.#borrowers === 0) {
        this.#loan = undefined;
        await giveBack();
      }
    }
  }

  /** Sets or removes the session through which an agent controls the tab. */
  drive(session: Session | undefined): void {
    this.#driver = session;
    this.#pretend(session !== undefined);
  }

  /**
   * Makes the page believe that it has the keyboard, so that menus and suggestions opened while typing don't close.
   */
  #pretend(enabled: boolean): void {
    this.page.driven(enabled);
    this.#driver?.tell("Emulation.setFocusEmulationEnabled", { enabled });
  }

  /** Keeps a key press for the person's page while the tab has borrowed the keyboard. */
  keep(press: StrayPress): boolean {
    if (this.#loan) this.#strays.push(press);
    return this.#loan !== undefined;
  }

  async #borrow(): Promise<() => Promise<unknown>> {
    const owner = this.#window.focused ? this.#window.typist : undefined;
    const notice = (noticed: boolean) =>
      owner?.view?.session.send("Emulation.setFocusEmulationEnabled", { enabled: !noticed }).catch(() => {});
    await notice(false);
    await takeKeyboard(this.#view);
    return async () => {
      const taken = takeKeyboard(owner?.view);
      // Return these presses at once, before the person types more.
      for (const press of this.#strays.splice(0)) owner?.press(press);
      await taken;
      await notice(true);
    };
  }

  async go(direction: "back" | "forward"): Promise<void> {
    const session = this.#view?.session;
    if (!session) return;
    const { currentIndex, entries } = await session.send("Page.getNavigationHistory");
    const entry = entries[currentIndex + (direction === "back" ? -1 : 1)];
    if (!entry || isBlank(entry.url)) return;
    await this.page.leave(session);
    session.tell("Page.navigateToHistoryEntry", { entryId: entry.id });
  }

  close(): void {
    if (this.page.destroyed) return;
    this.#window.tabs.delete(this);
    this.#stopFollowing();
    if (this.#view) this.#frame?.tell("removeView", this.#view.id);
    this.page.destroy();
  }

  /** A view that isn't drawn never answers, hence the limit. */
  async capture({ scale, quality }: { scale: number; quality: number }): Promise<TabPicture> {
    const session = this.#view?.session;
    const { width, height } = this.#pageSize ?? this.#bounds ?? { width: 0, height: 0 };
    if (!session || width <= 0 || height <= 0) throw new Error("The tab has no size.");
    // The area is relative to the document, which may be scrolled.
    const { cssLayoutViewport: at, cssVisualViewport } = await session.send("Page.getLayoutMetrics");
    const { zoom = 1 } = cssVisualViewport;
    const clip = { x: at.pageX * zoom, y: at.pageY * zoom, width, height, scale };
    const minimized = this.#window.minimized;
    if (minimized) this.#window.restore();
    const taken = session.send("Page.captureScreenshot", { format: "jpeg", quality, clip });
    const { data } = await within(taken, CAPTURE_LIMIT, "Capturing the tab").finally(() => {
      if (minimized) this.#window.minimize();
    });
    return { jpeg: data, ...sizeOfJpeg(Buffer.from(data, "base64")) };
  }

  forwardKeys(rule: (press: KeyPress) => boolean, pressed: (press: KeyPress) => void): void {
    this.#rule = String(rule);
    this.#pressed = pressed;
    for (const session of this.page.frames) this.#addRule(session);
  }

  debugger(): TabDebugger {
    return new ViewDebugger(this);
  }

  /** The site of the page if the person has written in it and it would ask before it is left; else "". */
  async unsavedSite(): Promise<string> {
    // What only an agent has written may get lost.
    if (this.#driver && !this.#isVisited) return "";
    const asked = [...this.page.frames].map((session) =>
      within(
        session.send("Runtime.evaluate", { expression: scriptText(asksToStay), returnByValue: true }),
        ASKING_LIMIT,
        "Asking a page",
      ).then(
        ({ result }) => result.value === true,
        () => false,
      ),
    );
    return (await Promise.all(asked)).includes(true) ? hostOf(this.page.url) : "";
  }

  async #answer(question: PageQuestion, ask: TabOptions["ask"]): Promise<string | null> {
    const { kind } = question;
    const isLeft = kind === "beforeunload";
    const isResent = kind === "resend";
    const isLed = (isLeft || isResent) && this.#isLed;
    const isInSight = this.#state === "shown";
    // An agent may leave a page with unsaved text without being asked.
    const isAgents = this.#driver !== undefined && !this.page.focused;
    if (isLeft && (isAgents || !(isInSight || isLed))) return "";
    if (["download", "print", "refused", "resend"].includes(kind) && isAgents) return null;
    // The application tells itself what became of an address that it was given.
    if (kind === "refused" && this.#isLed) return null;
    const { typist } = this.#window;
    // If the person types elsewhere in the window, their text would go into the question's field, and Enter would
    // send it to the page.
    const isElsewhere = typist !== this.page && typist?.focused === true;
    const isUnwanted = this.#silenced.has(kind) || this.#asking.has(kind);
    if (!isLed && (!isInSight || isElsewhere || isUnwanted)) return null;
    this.#asking.add(kind);
    const answer = await ask(question, ++this.#questions > 1).finally(() => this.#asking.delete(kind));
    // The navigation goes on, and may lead to another question.
    if (typeof answer === "string") return answer;
    if (isLed) this.#isLed = false;
    if (answer === false) this.#silenced.add(kind);
    return null;
  }

  /**
   * Asks for a name and password, but only once the person is in the page: text typed elsewhere would go into the
   * fields.
   */
  async #logIn(ask: TabOptions["ask"]): Promise<void> {
    if (!this.#lockedSite || !this.page.focused) return;
    // The page that had the keyboard reports the loss a little later.
    await pause(FOCUS_PAUSE);
    const site = this.#lockedSite;
    if (!site || !this.page.focused) return;
    this.#lockedSite = undefined;
    const answer = await this.#answer({ kind: "login", site, text: "", field: "" }, ask);
    if (answer === null) return;
    const [username = "", password = ""] = answer.split("\n");
    this.#credentials = { site, username, password };
    this.page.reload();
  }

  #addRule(session: Session): void {
    if (this.#rule) addScript(session, `(${withholdKeys})("toHost", ${this.#rule});`, WORLD);
  }

  #place(): void {
    if (!this.#view || !this.#bounds) return;
    const { width, height, scale } = this.#pageSize ?? { ...this.#bounds, scale: 1 };
    const { x, y } = this.#bounds;
    const isSized = this.#pageSize !== undefined;
    let place: ViewPlace = { bounds: { x, y, width, height }, scale, isSized, state: this.#state };
    if (this.#state === "painted") {
      // A screenshot lacks what lies outside the window, and is blurred if the view is drawn small, so use as much of
      // the window as possible.
      const room = this.#window.contentSize;
      const fitting = Math.min(1, room.width / width, room.height / height);
      place = { ...place, bounds: { x: 0, y: 0, width, height }, scale: fitting };
    }
    this.#frame?.tell("placeView", this.#view.id, place);
  }

  async #readHistory(url: string, isLatest: () => boolean): Promise<void> {
    // The page's process may report its new document before the browser has added it to the history.
    for (let attempt = 0; attempt < HISTORY_ATTEMPTS && isLatest(); attempt++) {
      await this.#historyTurn();
      const history = await this.#view?.session.send("Page.getNavigationHistory").catch(() => undefined);
      if (history) {
        const { currentIndex, entries } = history;
        // The view begins with an empty page, which doesn't count for going back.
        const first = entries.findIndex((entry) => !isBlank(entry.url));
        this.history = {
          canGoBack: first >= 0 && currentIndex > first,
          canGoForward: currentIndex < entries.length - 1,
        };
        if (entries[currentIndex]?.url === url) return;
      }
      await pause(HISTORY_PAUSE);
    }
  }

  /** Lets a page that changes its address without pause have its history read only some times a second. */
  async #historyTurn(): Promise<void> {
    const now = performance.now();
    this.#historyTime = Math.max(this.#historyTime, now - HISTORY_AT_ONCE * HISTORY_EVERY) + HISTORY_EVERY;
    if (this.#historyTime > now) await pause(this.#historyTime - now);
  }
}

/**
 * Moves the keyboard into a view by a mouse press without a button. The page gets no event, and its focused element
 * stays focused.
 */
async function takeKeyboard(view: View | undefined): Promise<void> {
  const press = { type: "mousePressed", x: -1, y: -1, button: "none", clickCount: 0 } as const;
  const taken = view?.session.send("Input.dispatchMouseEvent", press);
  if (taken) await within(taken, TAKE_LIMIT, "Moving the keyboard").catch(() => {});
}

const isBlank = (url: string) => url.startsWith("about:blank#");

/** Reads the first frame header: two bytes of length, one of depth, then height and width. */
function sizeOfJpeg(jpeg: Buffer): { width: number; height: number } {
  for (let at = 2; at + 9 < jpeg.length; at += 2 + jpeg.readUInt16BE(at + 2)) {
    const marker = jpeg[at + 1] ?? 0;
    const frame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
    if (frame) return { height: jpeg.readUInt16BE(at + 5), width: jpeg.readUInt16BE(at + 7) };
  }
  throw new Error("The engine's picture is no JPEG.");
}
