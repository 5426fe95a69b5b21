import { setTimeout as pause } from "node:timers/promises";
import type { BrowserScreenshot } from "../../../host/tools/browser.ts";
import { type BrowserAction, type ReferenceTarget, VIEWPORT } from "../../../host/tools/browser-action.ts";
import type { Point, Size, TabView } from "../../../shell/contract.ts";
import { aimAt, isChecked, refAt } from "./aim.ts";
import { pressKey, replaceText } from "./keyboard.ts";
import { observation, type PageObservation, toldConsole, toldDialogs } from "./observation.ts";
import { type FrameWorld, ProtocolLink } from "./protocol-link.ts";
import { pagePoint, takeScreenshot } from "./screenshot.ts";
import { untilScrolled } from "./scrolling.ts";
import { type BrowserFrame, readTab, type TabReading } from "./tab-reading.ts";
import { ensureUncovered, findTarget, type TargetAction, toTop } from "./targets.ts";

const CAPTURE_ATTEMPTS = 3;
const CHECK_ATTEMPTS = 10;
const READ_ATTEMPTS = 3;
const SETTLE_MS = 50;
/** A page that hangs names nothing. */
const NAME_LIMIT_MS = 500;
/** A view that is not drawn never gets to its next frame. */
const FRAME_LIMIT_MS = 500;

/** The tab as its controller sees it. */
interface ControlledTab {
  view: TabView;
  /** There is a page, and it has a size. */
  isUsable(): boolean;
  /** Fails when there is none for long. */
  untilUsable(signal: AbortSignal): Promise<void>;
  /** The person sees it. */
  isShown(): boolean;
  size(): Size | null;
}

/** These reach a page only while it is drawn. */
const NEED_DRAWING: readonly BrowserAction["action"][] = [
  "screenshot",
  "click",
  "fill",
  "set_checked",
  "press_key",
  "scroll",
];

/** Carries out the agent's actions on the page of one tab, one at a time. */
export class PageController {
  readonly #tab: ControlledTab;
  readonly #link: ProtocolLink;
  #isDisposed = false;
  #actions = 0;
  /** Rises with every change of the page. What the agent has seen counts for the present revision alone. */
  #revision = 0;
  #stamp = "";
  #screenshot: BrowserScreenshot | null = null;
  /** What the page calls the elements that the agent was told of, by frame and reference. */
  #names: ReadonlyMap<string, string> = new Map();
  /** The elements as the agent was told of them last, and in which revision. */
  #told = { revision: -1, elements: new Map<string, string>() };
  #top: FrameWorld | undefined;
  #isCapturing = false;
  /** The page's size that the agent asked for. It stays. */
  #wanted: Size | null = null;
  /** How much smaller than that the page is drawn. */
  #scale = 1;
  /** The tab's place when the page was read for the present action, and when it was looked at last. */
  #actionPlace = "";
  #place: string;

  constructor(tab: ControlledTab) {
    this.#tab = tab;
    this.#place = this.#placeNow();
    this.#link = new ProtocolLink(
      tab.view.debugger(),
      (signal) => this.#ensureActive(signal),
      () => this.#invalidate(),
    );
  }

  async execute(action: BrowserAction, signal: AbortSignal): Promise<PageObservation> {
    const number = ++this.#actions;
    this.#actionPlace = this.#placeNow();
    this.placed();
    await this.#link.connect(signal);
    try {
      if (this.#wanted) await this.#resize(this.#wanted, signal);
      if (NEED_DRAWING.includes(action.action) && !this.#tab.isShown()) await this.#nextFrames(signal);
      return await this.#carryOut(action, signal);
    } finally {
      // One that was given up may end after the next has begun.
      if (number === this.#actions) this.#link.release();
    }
  }

  /** What the page calls a target, for whoever has to judge what the agent wants to do with it. */
  async nameOf(target: TargetAction["target"], signal: AbortSignal): Promise<string | undefined> {
    if (target.revision !== this.#revision) return undefined;
    if ("ref" in target) return this.#names.get(nameKey(target));
    const { x, y } = pagePoint(target, this.#screenshot);
    const ref = this.#top && this.#link.run(this.#top, refAt, [x, y], signal);
    return this.#names.get(nameKey({ ref: (await Promise.race([ref, pause(NAME_LIMIT_MS)])) ?? "" }));
  }

  /** Answers whether the tab has another place or size now. */
  placed(): boolean {
    const place = this.#placeNow();
    if (place === this.#place) return false;
    this.#place = place;
    this.#invalidate();
    return true;
  }

  /** The page is the person's alone, until the next action. */
  letGo(): void {
    this.#link.disconnect();
  }

  dispose(): void {
    if (this.#isDisposed) return;
    this.#isDisposed = true;
    this.#link.dispose();
    this.#screenshot = null;
  }

  async #carryOut(action: BrowserAction, signal: AbortSignal): Promise<PageObservation> {
    const reading = await this.#read(signal);
    switch (action.action) {
      case "read_page":
        return this.#observe(action, reading);
      case "read_console":
        return { ...this.#observe(action, reading), console: toldConsole(this.#link.console) };
      case "screenshot":
        return this.#capture(action, reading, signal);
      case "click":
      case "fill":
      case "select_option":
      case "set_checked":
        await this.#act(action, reading, signal);
        break;
      case "press_key":
        await pressKey(this.#link, action.key, reading, signal);
        break;
      case "scroll": {
        const { width, height } = reading.root.page.viewport;
        const [deltaX, deltaY] = [action.x * this.#scale, action.y * this.#scale];
        const place = this.#toView({ x: width / 2, y: height / 2 });
        const wheel = { type: "mouseWheel", ...place, deltaX, deltaY };
        await this.#link.input("Input.dispatchMouseEvent", [wheel], signal);
        await this.#link.run(reading.root, untilScrolled, [], signal);
        break;
      }
      case "resize_viewport":
        await this.#resize({ width: action.width, height: action.height }, signal);
        break;
      default:
        throw new Error("Browser session actions must be handled by the native host");
    }
    // What an action causes mostly shows at once.
    await pause(SETTLE_MS);
    return this.#observe(action, await this.#read(signal));
  }

  async #read(signal: AbortSignal): Promise<TabReading> {
    const reading = await this.#readWhole(signal);
    if (reading.stamp !== this.#stamp) {
      this.#invalidate();
      this.#stamp = reading.stamp;
    }
    return reading;
  }

  /** A document that is replaced while it is read, as after a click on a link, is no failure of the action. */
  async #readWhole(signal: AbortSignal): Promise<TabReading> {
    for (let attempt = 1; ; attempt++) {
      await this.#tab.untilUsable(signal);
      // Another place since the last reading makes no difference to this one.
      this.#actionPlace = this.#placeNow();
      try {
        return await readTab(this.#link, signal);
      } catch (error) {
        if (signal.aborted || attempt === READ_ATTEMPTS) throw error;
      }
      await pause(SETTLE_MS);
    }
  }

  #observe(action: BrowserAction, reading: TabReading): PageObservation {
    const { url, title } = this.#tab.view.page;
    this.#top = { contextId: reading.root.contextId };
    this.#names = new Map(reading.elements.map((element) => [nameKey(element), element.name]));
    this.#told = { revision: this.#revision, elements: portraits(reading) };
    const seen = observation(action, { url, title, revision: this.#revision, reading });
    return { ...seen, ...toldDialogs(this.#link.dialogs) };
  }

  async #capture(action: BrowserAction, first: TabReading, signal: AbortSignal): Promise<PageObservation> {
    let reading = first;
    for (let attempt = 1; attempt <= CAPTURE_ATTEMPTS; attempt++) {
      // The picture of an action that was given up may still be on its way.
      if (this.#isCapturing) throw new Error("Previous browser capture is still pending; try again");
      const revision = this.#revision;
      this.#isCapturing = true;
      const screenshot = await takeScreenshot(this.#tab.view, reading.root.page.viewport).finally(() => {
        this.#isCapturing = false;
      });
      this.#ensureActive(signal);
      reading = await this.#read(signal);
      if (revision === this.#revision) {
        this.#screenshot = screenshot;
        return { ...this.#observe(action, reading), screenshot };
      }
      if (attempt === CAPTURE_ATTEMPTS) break;
      await pause(SETTLE_MS);
      reading = await this.#read(signal);
    }
    throw new Error("Page changed while capturing screenshot; try again");
  }

  async #act(action: TargetAction, reading: TabReading, signal: AbortSignal): Promise<void> {
    const { revision, elements } = this.#told;
    const isAsTold = (target: ReferenceTarget) => {
      const portrait = elements.get(nameKey(target));
      const isLast = target.revision === revision && portrait !== undefined;
      return isLast && portrait === portraits(reading).get(nameKey(target));
    };
    const seen = { revision: this.#revision, reading, screenshot: this.#screenshot, isAsTold };
    const { frame, aim } = await findTarget(this.#link, action, seen, signal);
    const hit = await this.#link.run(frame, aimAt, [aim], signal);
    await ensureUncovered(this.#link, frame, toTop(frame, hit), signal);
    switch (action.action) {
      case "click":
        await this.#click(frame, hit, signal);
        break;
      case "fill": {
        const { text } = action;
        const { isFilled } = await this.#link.run(frame, aimAt, [{ ...aim, text, apply: true }], signal);
        if (!isFilled) await replaceText(this.#link, text, reading, signal);
        break;
      }
      case "select_option":
        await this.#link.run(frame, aimAt, [{ ...aim, apply: true }], signal);
        break;
      case "set_checked":
        if (hit.checked !== action.checked) {
          await this.#click(frame, hit, signal);
          await this.#waitUntilChecked(frame, action, signal);
        }
        break;
    }
  }

  async #click(frame: BrowserFrame, point: Point, signal: AbortSignal): Promise<void> {
    const press = { ...this.#toView(toTop(frame, point)), button: "left", clickCount: 1 };
    const events = ["mousePressed", "mouseReleased"].map((type) => ({ type, ...press }));
    await this.#link.input("Input.dispatchMouseEvent", events, signal);
  }

  async #waitUntilChecked(
    frame: BrowserFrame,
    { target, checked }: Extract<TargetAction, { action: "set_checked" }>,
    signal: AbortSignal,
  ): Promise<void> {
    for (let attempt = 0; attempt < CHECK_ATTEMPTS; attempt++) {
      await pause(SETTLE_MS);
      if (await this.#link.run(frame, isChecked, [target.ref, checked], signal)) return;
    }
    throw new Error("Checkbox did not reach the requested state");
  }

  async #resize(size: Size, signal: AbortSignal): Promise<void> {
    const room = this.#tab.size();
    const { width, height } = size;
    const [[leastWidth, mostWidth], [leastHeight, mostHeight]] = [VIEWPORT.width, VIEWPORT.height];
    const isWithin =
      width >= leastWidth && width <= mostWidth && height >= leastHeight && height <= mostHeight;
    if (!isWithin || !Number.isInteger(width) || !Number.isInteger(height)) {
      throw new Error("Browser viewport must be between 240×200 and 2560×1800");
    }
    const scale = room ? Math.min(1, room.width / width, room.height / height) : 1;
    if (!(scale > 0)) throw new Error("Browser viewport is empty");
    if (this.#wanted?.width === width && this.#wanted.height === height && this.#scale === scale) return;
    await this.#link.command("Emulation.setDeviceMetricsOverride", { width, height, scale }, signal);
    this.#wanted = size;
    this.#scale = scale;
    this.#invalidate();
    await pause(SETTLE_MS);
  }

  /** A page that nobody sees may just have begun to be drawn, and takes no clicks before. */
  async #nextFrames(signal: AbortSignal): Promise<void> {
    const expression = "new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))";
    const drawn = this.#link.command("Runtime.evaluate", { expression, awaitPromise: true }, signal);
    await Promise.race([drawn, pause(FRAME_LIMIT_MS)]);
  }

  #toView({ x, y }: Point): Point {
    return { x: x * this.#scale, y: y * this.#scale };
  }

  #invalidate(): void {
    this.#revision++;
    this.#stamp = "";
    this.#screenshot = null;
    this.#names = new Map();
  }

  #ensureActive(signal: AbortSignal): void {
    if (signal.aborted) throw new Error("Browser action was cancelled");
    if (this.#isDisposed || this.#tab.view.page.destroyed) throw new Error("Browser tab is closed");
    if (!this.#tab.isUsable()) throw new Error("Browser tab is no longer available for automation");
    if (this.#actionPlace !== this.#placeNow()) {
      throw new Error("Browser viewport changed; read the page again");
    }
  }

  #placeNow(): string {
    const size = this.#tab.size();
    return `${this.#tab.isShown()}:${size?.width}:${size?.height}`;
  }
}

/** Each element with its place, its state and its surroundings. */
const portraits = ({ root, frames, elements }: TabReading) =>
  new Map(
    elements.map((element) => {
      const { page } = frames.get(element.frameId ?? "") ?? root;
      return [nameKey(element), JSON.stringify([element, page.surroundings[element.ref]])];
    }),
  );

const nameKey = ({ ref, frameId = "" }: Pick<ReferenceTarget, "ref" | "frameId">) => `${ref} ${frameId}`;
