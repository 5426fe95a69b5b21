import type { Protocol } from "devtools-protocol";
import type {
  KeyPress,
  Partition,
  Rect,
  Remove,
  ShellWindow,
  Size,
  TabView,
  Theme,
  WindowEvents,
  WindowOptions,
} from "../contract.ts";
import { type Frame, NO_TABS } from "../frame/frame.ts";
import { Listeners } from "../listeners.ts";
import type { ChannelTable } from "../pages/channels.ts";
import { type ChooseFiles, guardFileDialog } from "../pages/file-dialogs.ts";
import { ShellPage } from "../pages/shell-page.ts";
import { Tab } from "../tabs/tab.ts";
import { closingQuestion, questionOfPage } from "./questions.ts";

/** What a window needs from the shell that opens it. */
export interface WindowHost {
  channels: ChannelTable;
  theme: Theme;
  portuguese(): boolean;
  nextPageId(): number;
  /** Opens a window of the browser, or returns one that is already open and empty. */
  openFrame(bounds: Protocol.Browser.Bounds): Promise<Frame>;
  /** Ends the browser and starts another one, which opens all windows again. */
  replaceBrowser(): void;
  workAreas(): Rect[];
  chooseFiles: ChooseFiles;
  onKey(press: KeyPress): void;
  onFocus(window: ShellWindow): void;
  onClosed(window: ShellWindow): void;
}

/**
 * Between two pages of a window, one loses the keyboard before the other gets it. Wait this long before reporting a
 * loss.
 */
const BLUR_DELAY = 60;
const RESIZE_PAUSE = 250;

export class Window implements ShellWindow {
  readonly page: ShellPage;
  readonly tabs = new Set<Tab>();
  /** The page that the person types in. */
  typist: ShellPage | undefined;
  destroyed = false;
  visible = false;
  minimized = false;
  fullScreen = false;
  focused = false;
  bounds: Rect;
  contentSize: Size;
  readonly #host: WindowHost;
  readonly #options: WindowOptions;
  readonly #events = new Listeners<WindowEvents>();
  #frame: Frame | undefined;
  /** Whether the page has its view in the frame, after which tabs can be added. */
  #built = false;
  #frameFocused = false;
  #maximized = false;
  /** Whether the application is closing the window, which then needs no "close" event. */
  #closing = false;
  #isAsking = false;
  #blurTimer: NodeJS.Timeout | undefined;
  #sizeTimer: NodeJS.Timeout | undefined;
  /** The queue of commands to the browser's window. */
  #steps: Promise<unknown> = Promise.resolve();
  /** Increases when the browser's window is gone, so that commands for it are dropped. */
  #life = 0;

  constructor(host: WindowHost, options: WindowOptions) {
    this.#host = host;
    this.#options = options;
    const { width, height } = options.bounds;
    this.bounds = { ...centred(options.bounds, host.workAreas()[0]), width, height };
    this.contentSize = { width, height };
    this.page = new ShellPage({
      id: host.nextPageId(),
      url: options.url,
      bridge: { channels: host.channels, script: options.bridge },
      onFocus: () => this.#settleFocus(),
      onKey: host.onKey,
      // The page itself comes first, before it has its view. It is the workbench's own, so it may always ask.
      prepareFrame: (session) =>
        guardFileDialog(session, host.chooseFiles, this.page.view ? undefined : () => true),
    });
    if (options.visible !== false) this.show();
  }

  get frame(): Frame | undefined {
    return this.#frame;
  }

  on(event: keyof WindowEvents, listener: () => void): Remove {
    return this.#events.on(event, listener);
  }

  setBounds(change: Partial<Rect>): void {
    if (this.destroyed) return;
    this.bounds = { ...this.bounds, ...change };
    this.#do((frame) =>
      frame.place({ windowState: "normal" }).then(() => frame.place(toWindowBounds(this.bounds))),
    );
  }

  show(focus = true): void {
    if (this.destroyed) return;
    if (this.visible) {
      if (focus) this.focus();
      return;
    }
    this.visible = true;
    this.#appear();
  }

  /** A window of the browser can't be hidden, so it is closed, and `show` opens a new one. */
  hide(): void {
    if (this.destroyed || !this.visible) return;
    const frame = this.#frame;
    this.#leave();
    this.visible = false;
    this.page.unload();
    for (const tab of this.tabs) tab.page.unload();
    frame?.close();
    this.#events.tell("hide", undefined);
  }

  restore(): void {
    if (this.minimized) this.#do((frame) => frame.place({ windowState: "normal" }));
  }

  minimize(): void {
    this.#do((frame) => frame.place({ windowState: "minimized" }));
  }

  focus(): void {
    this.#do(async (frame) => {
      frame.activate();
      this.page.focus();
    });
  }

  enterFullScreen(): void {
    this.#setFullScreen("fullscreen");
  }

  leaveFullScreen(): void {
    if (this.fullScreen) this.#setFullScreen("normal");
  }

  /** On Windows, activating a window in the background makes its taskbar button flash. */
  flash(): void {
    if (process.platform === "win32" && !this.focused) this.#frame?.activate();
  }

  close(): void {
    if (this.destroyed || this.#closing) return;
    const frame = this.#frame;
    if (!frame) {
      this.#events.tell("close", undefined);
      this.end();
      return;
    }
    this.#closing = true;
    this.#do(async () => {
      await this.readBounds();
      this.#events.tell("close", undefined);
      frame.close();
    });
  }

  async mayClose(): Promise<boolean> {
    if (this.#isAsking) return false;
    this.#isAsking = true;
    try {
      const sites = await this.#unsavedSites();
      return sites.length === 0 || (await this.#mayLose(sites));
    } finally {
      this.#isAsking = false;
    }
  }

  /** Asks once for all tabs. */
  async #mayLose(sites: readonly string[]): Promise<boolean> {
    this.restore();
    this.focus();
    // If the window closes meanwhile, the pages are gone.
    const question = closingQuestion(sites, this.#host.portuguese());
    const answer = await this.#frame?.overlays.ask(question, this.#host.theme.dark).catch(() => "");
    return answer !== null;
  }

  async #unsavedSites(): Promise<string[]> {
    const sites = await Promise.all([...this.tabs].map((tab) => tab.unsavedSite()));
    return [...new Set(sites)].filter((site) => site !== "");
  }

  addTab(partition: Partition): TabView {
    if (this.#frame?.engine.plain) throw new Error(NO_TABS);
    const tab = new Tab({
      id: this.#host.nextPageId(),
      window: this,
      partition: partition.name,
      onFocus: () => this.#settleFocus(),
      onKey: this.#host.onKey,
      chooseFiles: this.#host.chooseFiles,
      ask: (question, isRepeated) => {
        const drawn = questionOfPage(question, isRepeated, this.#host.portuguese());
        return this.#frame?.overlays.ask(drawn, this.#host.theme.dark) ?? Promise.resolve(null);
      },
    });
    this.tabs.add(tab);
    if (this.destroyed) tab.close();
    else if (this.#frame && this.#built) this.#stand(tab, this.#frame);
    return tab;
  }

  /** Updates the stored state of the window, since the browser doesn't report when it is moved. */
  async readBounds(): Promise<void> {
    const frame = this.#frame;
    const seen = await frame?.bounds().catch(() => undefined);
    if (!seen || frame !== this.#frame) return;
    const { windowState = "normal", left = 0, top = 0, width = 0, height = 0 } = seen;
    this.minimized = windowState === "minimized";
    this.#maximized = windowState === "maximized";
    if (!this.minimized) this.bounds = { x: left, y: top, width, height };
    const fullScreen = windowState === "fullscreen";
    if (fullScreen === this.fullScreen) return;
    this.fullScreen = fullScreen;
    this.#events.tell("fullScreen", undefined);
  }

  /** Applies the theme to the window and all its pages. */
  paint(): void {
    const { source, dark } = this.#host.theme;
    this.#frame?.tell("paint", dark);
    for (const { page } of [this, ...this.tabs]) page.paint(source === "system" ? undefined : dark);
  }

  #stand(tab: Tab, frame: Frame): void {
    void tab.stand(frame).then(() => this.paint());
  }

  /** The browser has ended; `returnTo` opens the window again. */
  lose(): void {
    this.#leave();
    this.page.lose("browser-gone");
    for (const tab of this.tabs) tab.page.lose("browser-gone");
  }

  returnTo(): void {
    if (this.#closing) this.end();
    else if (this.visible && !this.destroyed) this.#appear();
  }

  /** The window is closed for good. */
  end(): void {
    if (this.destroyed) return;
    this.#leave();
    this.destroyed = true;
    this.visible = false;
    for (const tab of [...this.tabs]) tab.close();
    this.page.destroy();
    this.#events.tell("closed", undefined);
    this.#events.clear();
    this.#host.onClosed(this);
  }

  async #appear(): Promise<void> {
    const life = ++this.#life;
    try {
      const frame = await this.#host.openFrame(toWindowBounds(this.bounds));
      if (life !== this.#life) {
        frame.close();
        return;
      }
      this.#frame = frame;
      this.contentSize = frame.size;
      this.#listen(frame);
      await frame.place({ windowState: "normal" });
      await frame.place(toWindowBounds(this.bounds));
      await this.#build(frame);
      if (life === this.#life) this.#events.tell("show", undefined);
    } catch (error) {
      // If the window was closed meanwhile, that was already reported. If the browser ended, the window is opened
      // again.
      if (life !== this.#life) return;
      console.error("[shell] a window could not be opened:", (error as Error).message);
      // Nothing else would bring the window back, while the application goes on. A panel opens at the next click.
      if (this.#options.kind === "panel") this.hide();
      else this.#host.replaceBrowser();
    }
  }

  /** Adds the views to an empty frame page. */
  async #build(frame: Frame): Promise<void> {
    this.#built = false;
    const view = await frame.showPage(this.#options.strip);
    if (frame !== this.#frame) return;
    await this.page.attach(view);
    if (frame !== this.#frame) return;
    this.paint();
    this.#built = true;
    for (const tab of this.tabs) this.#stand(tab, frame);
  }

  #listen(frame: Frame): void {
    const current = () => frame === this.#frame;
    frame.on("ready", () => {
      if (!current()) return;
      this.page.lose("reloaded");
      for (const tab of this.tabs) tab.page.lose("reloaded");
      this.#build(frame).catch(() => {});
    });
    frame.on("bounds", async (size) => {
      if (!current()) return;
      const resized = size.width !== this.contentSize.width || size.height !== this.contentSize.height;
      this.contentSize = size;
      await this.readBounds();
      if (resized && !this.minimized) this.#events.tell("resize", undefined);
      this.#keepMinimum();
    });
    frame.on("focus", (focused) => {
      if (!current()) return;
      this.#frameFocused = focused;
      this.#settleFocus();
    });
    frame.on("key", (press) => this.#host.onKey(press));
    frame.on("stray", async (press) => {
      if ([...this.tabs].some((tab) => tab.keep(press))) return;
      await this.typist?.view?.focus();
      this.typist?.press(press);
    });
    frame.on("closing", (bounds) => {
      if (!current()) return;
      if (!this.minimized) this.bounds = bounds;
    });
    frame.on("asksToClose", async () => {
      if ((await this.#unsavedSites()).length === 0) frame.letClose();
    });
    frame.on("fails", () => {
      if (!current()) return;
      console.error("[shell] a window has failed and is opened again");
      this.#host.replaceBrowser();
    });
    frame.on("gone", () => {
      if (!current()) return;
      // When the user closes a panel, it is only hidden.
      if (this.#options.kind === "panel" && !this.#closing) {
        this.hide();
        return;
      }
      if (!this.#closing) this.#events.tell("close", undefined);
      this.end();
    });
  }

  /**
   * Enlarges a window that was made too small, as far as the screen allows, since the browser has no minimum size for
   * windows.
   */
  #keepMinimum(): void {
    const { minWidth = 0, minHeight = 0 } = this.#options;
    clearTimeout(this.#sizeTimer);
    if (this.minimized || this.#maximized || this.fullScreen) return;
    const { bounds, contentSize } = this;
    const area = areaOf(bounds, this.#host.workAreas());
    const missing = (least: number, content: number, whole: number, room = Number.POSITIVE_INFINITY) =>
      Math.max(0, Math.min(least - content, room - whole));
    const wider = missing(minWidth, contentSize.width, bounds.width, area?.width);
    const higher = missing(minHeight, contentSize.height, bounds.height, area?.height);
    if (wider === 0 && higher === 0) return;
    this.#sizeTimer = setTimeout(
      () => this.setBounds({ width: bounds.width + wider, height: bounds.height + higher }),
      RESIZE_PAUSE,
    );
  }

  #setFullScreen(windowState: "fullscreen" | "normal"): void {
    this.#do(async (frame) => {
      await frame.place({ windowState });
      // If the screen has no panel, a maximized window keeps its size here, so the page sends no event.
      await this.readBounds();
    });
  }

  #settleFocus(): void {
    this.typist =
      [this.page, ...[...this.tabs].map((tab) => tab.page)].find((page) => page.focused) ?? this.typist;
    const focused = this.#frameFocused || this.page.focused || [...this.tabs].some((tab) => tab.page.focused);
    clearTimeout(this.#blurTimer);
    if (focused === this.focused) return;
    if (!focused) {
      this.#blurTimer = setTimeout(() => {
        this.focused = false;
        this.#events.tell("blur", undefined);
      }, BLUR_DELAY);
      return;
    }
    this.focused = true;
    this.readBounds();
    this.#events.tell("focus", undefined);
    this.#host.onFocus(this);
  }

  /** Disconnects from the browser's window. */
  #leave(): void {
    this.#life++;
    this.#frame = undefined;
    this.#built = false;
    this.#frameFocused = false;
    clearTimeout(this.#sizeTimer);
  }

  #do(step: (frame: Frame) => Promise<unknown>): void {
    const life = this.#life;
    this.#steps = this.#steps.then(async () => {
      const frame = this.#frame;
      // Without a window the command isn't needed, since the next one opens with the present state.
      if (frame && life === this.#life) await step(frame).catch(() => {});
    });
  }
}

function centred(
  { x, y, width, height }: WindowOptions["bounds"],
  area: Rect | undefined,
): { x: number; y: number } {
  if (!area) return { x: x ?? 0, y: y ?? 0 };
  return {
    x: x ?? area.x + Math.max(0, Math.round((area.width - width) / 2)),
    y: y ?? area.y + Math.max(0, Math.round((area.height - height) / 2)),
  };
}

/** The screen that contains the middle of the window. */
function areaOf({ x, y, width, height }: Rect, areas: Rect[]): Rect | undefined {
  const [left, top] = [x + width / 2, y + height / 2];
  const holds = (area: Rect) =>
    left >= area.x && left < area.x + area.width && top >= area.y && top < area.y + area.height;
  return areas.find(holds) ?? areas[0];
}

const toWindowBounds = ({ x, y, width, height }: Rect) => ({
  left: Math.round(x),
  top: Math.round(y),
  width: Math.round(width),
  height: Math.round(height),
});
