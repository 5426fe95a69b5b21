import type { KeyPress, Rect, Remove, ShellWindow, TabDebugger, TabPicture, TabView } from "../contract.ts";
import type { Session } from "../engine/connection.ts";
import type { Frame } from "../frame/frame.ts";
import type { ViewPlace } from "../frame/frame-page.ts";
import { addScript, WORLD } from "../pages/channels.ts";
import { withholdKeys } from "../pages/keys.ts";
import { type PageQuestion, ShellPage, type StrayPress, type View } from "../pages/shell-page.ts";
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
  /** Draws a question over the window. */
  ask(question: PageQuestion): Promise<string | null>;
}

/** A size that the page lays itself out in, drawn smaller by `scale`. */
export interface PageSize {
  width: number;
  height: number;
  scale: number;
}

type State = ViewPlace["state"];

const CAPTURE_LIMIT = 10_000;
const HISTORY_ATTEMPTS = 5;
const HISTORY_PAUSE = 20;
/** A view that is not drawn never answers. */
const TAKE_LIMIT = 500;
const PUT_AWAY_AFTER = 30_000;
/** A page that asks again at once, time and again, would hold the window for good. */
const MOST_AT_ONCE = 3;
const AT_ONCE = 1000;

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
  #rule: string | undefined;
  #pressed: (press: KeyPress) => void = () => {};
  readonly #stopFollowing: Remove;
  #loan: Promise<() => Promise<unknown>> | undefined;
  #borrowers = 0;
  #driver: Session | undefined;
  #strays: StrayPress[] = [];
  #questions = { last: 0, count: 0 };

  constructor(options: TabOptions) {
    this.#window = options.window;
    this.partition = options.partition;
    this.page = new ShellPage({
      id: options.id,
      onFocus: () => {
        if (this.#driver && !this.page.focused) this.#pretend(true);
        options.onFocus();
      },
      onKey: (press) => options.onKey(press),
      onWithheld: (press) => this.#pressed(press),
      onStray: (press) => this.keep(press) || this.#window.typist?.press(press),
      onTaken: () => {
        if (!this.#driver) return;
        this.#pretend(false);
        this.page.setFocused(true);
      },
      onQuestion: (question) => this.#answer(question, options.ask),
      beforeTelling: (url) => this.#readHistory(url),
      prepareFrame: (session) => this.#addRule(session),
    });
    this.#stopFollowing = options.window.on("resize", () => this.#state === "painted" && this.#place());
  }

  /** The page size that the agent asked for, or nothing. */
  get pageSize(): PageSize | undefined {
    return this.#pageSize;
  }

  set pageSize(size: PageSize | undefined) {
    this.#pageSize = size;
    this.#place();
  }

  /** Gets a view in a frame page that stands. */
  async stand(frame: Frame): Promise<void> {
    this.#frame = frame;
    const view = await frame.addView(this.partition).catch(() => undefined);
    if (!view) {
      // A window that went away meanwhile comes back with another frame; one without frame pages never has tabs.
      if (frame.engine.plain) this.close();
      return;
    }
    if (this.page.destroyed || this.#frame !== frame) {
      frame.tell("removeView", view.id);
      return;
    }
    this.#view = view;
    this.#place();
    await this.page.attach(view);
  }

  setBounds(bounds: Rect): void {
    this.#bounds = bounds;
    this.#place();
  }

  setState(state: State): void {
    // In a minimised window nothing is drawn, and only what was drawn before can be clicked.
    if (state === "painted" && this.#state === "hidden" && this.#window.minimized) {
      this.#restored = true;
      this.#window.restore();
    }
    clearTimeout(this.#putAway);
    if (state === "hidden" && this.#restored) {
      // A window that comes back takes the keyboard, whatever the person does elsewhere: once is enough for many actions.
      this.#putAway = setTimeout(() => {
        this.#restored = false;
        this.#window.minimize();
      }, PUT_AWAY_AFTER).unref();
    }
    if (state === "shown") this.#restored = false;
    // A view that disappears would keep the keyboard.
    if (state !== "shown" && this.page.focused) this.#window.page.focus();
    this.#state = state;
    this.#place();
  }

  /**
   * Input through the protocol goes wherever the window's keyboard is, and a press takes the keyboard along. So the tab
   * borrows it for that moment, and the page that has it does not notice.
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

  /** An agent drives the tab from now on, through this session, or no longer. */
  drive(session: Session | undefined): void {
    this.#driver = session;
    this.#pretend(session !== undefined);
  }

  /** The page goes on as if it had the keyboard: what opens while one types must not close when nobody types. */
  #pretend(enabled: boolean): void {
    this.page.driven(enabled);
    this.#driver?.tell("Emulation.setFocusEmulationEnabled", { enabled });
  }

  /** Keeps a press for the keyboard's owner while the tab has borrowed it. */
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
      await takeKeyboard(owner?.view);
      for (const press of this.#strays.splice(0)) owner?.press(press);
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

  /** A view that is not drawn never answers, hence the limit. */
  async capture({ scale, quality }: { scale: number; quality: number }): Promise<TabPicture> {
    const session = this.#view?.session;
    const { width, height } = this.#pageSize ?? this.#bounds ?? { width: 0, height: 0 };
    if (!session || width <= 0 || height <= 0) throw new Error("The tab has no size.");
    // A part of the document, which may be scrolled.
    const { cssLayoutViewport: at } = await session.send("Page.getLayoutMetrics");
    const clip = { x: at.pageX, y: at.pageY, width, height, scale };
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

  /** Nobody answers for a tab that is not in sight. */
  async #answer(question: PageQuestion, ask: TabOptions["ask"]): Promise<string | null> {
    const { last, count } = this.#questions;
    const inRow = Date.now() - last < AT_ONCE ? count + 1 : 1;
    const { typist } = this.#window;
    // Who writes elsewhere in the window would go on in the question's field, and Enter would hand it to the page.
    const isElsewhere = typist !== this.page && typist?.focused === true;
    const mayAsk = this.#state === "shown" && !isElsewhere && inRow <= MOST_AT_ONCE;
    const answer = mayAsk ? await ask(question) : null;
    this.#questions = { last: Date.now(), count: inRow };
    return answer;
  }

  #addRule(session: Session): void {
    if (this.#rule) addScript(session, `(${withholdKeys})("toHost", ${this.#rule});`, WORLD);
  }

  #place(): void {
    if (!this.#view || !this.#bounds) return;
    const { width, height, scale } = this.#pageSize ?? { ...this.#bounds, scale: 1 };
    const { x, y } = this.#bounds;
    let place: ViewPlace = { bounds: { x, y, width, height }, scale, state: this.#state };
    if (this.#state === "painted") {
      // What lies outside the window is missing from a capture, and what is drawn small is blurred.
      const room = this.#window.contentSize;
      const fitting = Math.min(1, room.width / width, room.height / height);
      place = { bounds: { x: 0, y: 0, width, height }, scale: fitting, state: "painted" };
    }
    this.#frame?.tell("placeView", this.#view.id, place);
  }

  async #readHistory(url: string): Promise<void> {
    // The page's own process may tell of its new document before the browser has written it down.
    for (let attempt = 0; attempt < HISTORY_ATTEMPTS; attempt++) {
      const history = await this.#view?.session.send("Page.getNavigationHistory").catch(() => undefined);
      if (history) {
        const { currentIndex, entries } = history;
        // The view begins with an empty page, which is no place to go back to.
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
}

/** A press without a button moves the keyboard into a view; its page hears nothing, and what has the focus in it stays. */
async function takeKeyboard(view: View | undefined): Promise<void> {
  const press = { type: "mousePressed", x: -1, y: -1, button: "none", clickCount: 0 } as const;
  const taken = view?.session.send("Input.dispatchMouseEvent", press);
  if (taken) await within(taken, TAKE_LIMIT, "Moving the keyboard").catch(() => {});
}

const isBlank = (url: string) => url.startsWith("about:blank#");

/** From the first frame header: two bytes of length, one of depth, then height and width. */
function sizeOfJpeg(jpeg: Buffer): { width: number; height: number } {
  for (let at = 2; at + 9 < jpeg.length; at += 2 + jpeg.readUInt16BE(at + 2)) {
    const marker = jpeg[at + 1] ?? 0;
    const frame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
    if (frame) return { height: jpeg.readUInt16BE(at + 5), width: jpeg.readUInt16BE(at + 7) };
  }
  throw new Error("The engine's picture is no JPEG.");
}
