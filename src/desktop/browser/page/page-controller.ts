import { setTimeout as pause } from "node:timers/promises";
import type { BrowserScreenshot } from "../../../host/tools/browser.ts";
import {
  type BrowserAction,
  type CoordinateTarget,
  type ReferenceTarget,
  VIEWPORT,
} from "../../../host/tools/browser-action.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asRecord } from "../../../shared/text/json-values.ts";
import type { Point, Size, TabView } from "../../../shell/contract.ts";
import { aimAt, isChecked, refAt } from "./aim.ts";
import { otherSiteAtKeyboard, pressKey, replaceText } from "./keyboard.ts";
import { observation, type PageObservation, toldConsole, toldDialogs } from "./observation.ts";
import { ProtocolLink } from "./protocol-link.ts";
import type { ElementSummary } from "./read-page.ts";
import { pagePoint, takeScreenshot } from "./screenshot.ts";
import { untilScrolled } from "./scrolling.ts";
import { type BrowserFrame, readTab, siteOf, type TabReading } from "./tab-reading.ts";
import { ensureUncovered, findTarget, frameAt, STALE, type TargetAction, toTop } from "./targets.ts";

const CAPTURE_ATTEMPTS = 3;
const CHECK_ATTEMPTS = 10;
const READ_ATTEMPTS = 3;
const AIM_ATTEMPTS = 5;
/** Errors that are temporary, so that the action is tried again. */
const MOVES = /moves too fast|no longer visible/;
/** In pixels: a pulsing button can still be clicked by its position in the picture. */
const MOST_SWAY = 8;
const SETTLE_MS = 50;
/** How long to wait for a target's name; a page that hangs gives none. */
const NAME_LIMIT_MS = 500;
/** How long to wait for the frame at a point. Without it, nobody could be told which site gets the click. */
const SITE_LIMIT_MS = 2000;
/** How long to wait for a frame; a view that is not rendered never gets one. */
const FRAME_LIMIT_MS = 500;

/** The tab's functions for its controller. */
interface ControlledTab {
  view: TabView;
  /** Whether there is a page with a size. */
  isUsable(): boolean;
  /** Waits for that; throws when it takes too long. */
  untilUsable(signal: AbortSignal): Promise<void>;
  /** Whether the person sees the page. */
  isShown(): boolean;
  size(): Size | null;
}

/** Actions that need a rendered page. */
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
  /** Increases with every change of the page. The agent's knowledge is only valid for the present revision. */
  #revision = 0;
  #stamp = "";
  /** The agent's last screenshot, with the reading of the page that it shows. */
  #picture: { screenshot: BrowserScreenshot; reading: TabReading; revision: number } | null = null;
  /** The names of elements that the agent was told, by frame and reference. */
  #names: ReadonlyMap<string, string> = new Map();
  /** The elements as they were last described to the agent, and the revision. */
  #told = { revision: -1, elements: new Map<string, string>() };
  /** As the agent last saw it. */
  #seen: TabReading | undefined;
  #isCapturing = false;
  /** The size that the agent has requested for the page. */
  #wanted: Size | null = null;
  /** The scale at which the page is shown to fit its place. */
  #scale = 1;
  /** The tab's place when the page was read for the present action, and when it was last checked. */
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
      // A cancelled action may end after the next has begun.
      if (number === this.#actions) this.#link.release();
    }
  }

  /** The target's name on the page, for the person who has to approve the action. */
  async nameOf(target: TargetAction["target"], signal: AbortSignal): Promise<string | undefined> {
    if (target.revision !== this.#revision) return undefined;
    if ("ref" in target) return this.#names.get(nameKey(target));
    const { x, y } = pagePoint(target, this.#picture?.screenshot ?? null);
    const ref = this.#seen && this.#link.run(this.#seen.root, refAt, [x, y], signal);
    return this.#names.get(nameKey({ ref: (await Promise.race([ref, pause(NAME_LIMIT_MS)])) ?? "" }));
  }

  /** The site that gets what the agent does, if a frame is known to get it: the page may have frames of other sites. */
  async siteOf(action: BrowserAction, signal: AbortSignal): Promise<string | undefined> {
    const seen = this.#seen;
    if (!seen) return undefined;
    if (action.action === "press_key") return otherSiteAtKeyboard(seen);
    if (!("target" in action)) return undefined;
    const { target } = action;
    if ("ref" in target) {
      const frame = seen.frames.get(target.frameId ?? "");
      return frame && siteOf(frame);
    }
    const point = pagePoint(target, this.#picture?.screenshot ?? null);
    const answer = frameAt(this.#link, point, seen, signal).catch(() => undefined);
    const frame = await Promise.race([answer, pause(SITE_LIMIT_MS)]);
    if (!frame) throw new Error(STALE);
    return siteOf(frame);
  }

  /** Whether the tab has another place or size since the last check. */
  placed(): boolean {
    const place = this.#placeNow();
    if (place === this.#place) return false;
    this.#place = place;
    this.#invalidate();
    return true;
  }

  /** Disconnects from the page until the next action, so that only the person uses it. */
  letGo(): void {
    this.#link.disconnect();
  }

  dispose(): void {
    if (this.#isDisposed) return;
    this.#isDisposed = true;
    this.#link.dispose();
    this.#picture = null;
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
        // The person may have allowed the key for the site that had the keyboard by then.
        if (this.#seen && otherSiteAtKeyboard(reading) !== otherSiteAtKeyboard(this.#seen)) {
          throw new Error("The keyboard is on another site now; read the page again");
        }
        await pressKey(this.#link, action.key, reading, signal);
        break;
      case "scroll": {
        const { width, height } = reading.root.page.viewport;
        this.#picture = null;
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
    // The effects of an action are mostly visible at once.
    await pause(SETTLE_MS);
    return this.#observe(action, await this.#read(signal));
  }

  async #read(signal: AbortSignal): Promise<TabReading> {
    const reading = await this.#readWhole(signal);
    if (reading.stamp !== this.#stamp) {
      this.#revision++;
      this.#names = new Map();
      this.#stamp = reading.stamp;
    }
    return reading;
  }

  /** Reads the page again when the document was replaced meanwhile, as after a click on a link. */
  async #readWhole(signal: AbortSignal): Promise<TabReading> {
    for (let attempt = 1; ; attempt++) {
      await this.#tab.untilUsable(signal);
      // A change of place before this reading does not matter.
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
    this.#seen = reading;
    this.#names = new Map(reading.elements.map((element) => [nameKey(element), element.name]));
    this.#told = { revision: this.#revision, elements: portraits(reading) };
    const seen = observation(action, { url, title, revision: this.#revision, reading });
    return { ...seen, ...toldDialogs(this.#link.dialogs) };
  }

  async #capture(action: BrowserAction, first: TabReading, signal: AbortSignal): Promise<PageObservation> {
    let reading = first;
    for (let attempt = 1; attempt <= CAPTURE_ATTEMPTS; attempt++) {
      // The screenshot of a cancelled action may still be in progress.
      if (this.#isCapturing) throw new Error("Previous browser capture is still pending; try again");
      this.#isCapturing = true;
      const screenshot = await takeScreenshot(this.#tab.view, reading.root.page.viewport).finally(() => {
        this.#isCapturing = false;
      });
      this.#ensureActive(signal);
      const after = await this.#read(signal);
      if (isAlike(reading, after)) {
        this.#picture = { screenshot, reading: after, revision: this.#revision };
        return { ...this.#observe(action, after), screenshot };
      }
      if (attempt === CAPTURE_ATTEMPTS) break;
      await pause(SETTLE_MS);
      reading = await this.#read(signal);
    }
    throw new Error("Page changed while capturing screenshot; try again");
  }

  async #act(action: TargetAction, first: TabReading, signal: AbortSignal): Promise<void> {
    for (let [attempt, reading] = [1, first]; ; attempt++) {
      try {
        return await this.#attempt(action, reading, signal);
      } catch (error) {
        // A moving element rests at times, and one that is being rendered again may be missing just at this moment.
        if (attempt === AIM_ATTEMPTS || !MOVES.test(errorMessage(error))) throw error;
      }
      reading = await this.#read(signal);
    }
  }

  async #attempt(action: TargetAction, reading: TabReading, signal: AbortSignal): Promise<void> {
    const isAsTold = (target: ReferenceTarget) => {
      const { revision, elements } = this.#told;
      const portrait = elements.get(nameKey(target));
      const isLast = target.revision === revision && portrait !== undefined;
      return isLast && portrait === portraits(reading).get(nameKey(target));
    };
    const pictureFor = ({ revision }: CoordinateTarget) => {
      const picture = this.#picture;
      if (revision === this.#revision && revision !== picture?.revision) return null;
      if (revision !== picture?.revision || !isAlike(picture.reading, reading)) throw new Error(STALE);
      return picture.screenshot;
    };
    const { frame, aim } = await findTarget(this.#link, action, { reading, isAsTold, pictureFor }, signal);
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
      // Many pages draw the box anew when it changes. Reading the page gives the new one the reference.
      await this.#read(signal);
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
    // The page gets its new size a little later.
    const expression = `innerWidth === ${width} && innerHeight === ${height}`;
    for (let attempt = 0; attempt < CHECK_ATTEMPTS; attempt++) {
      await pause(SETTLE_MS);
      const { result } = await this.#link.command("Runtime.evaluate", { expression }, signal);
      if (asRecord(result)?.value === true) return;
    }
  }

  /** Waits until the page is rendered: a hidden one may just have started, and takes no clicks before. */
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
    this.#picture = null;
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

/**
 * Each element with its name, state and surroundings. The position is not included, since it is looked up before a
 * click.
 */
const portraits = ({ root, frames, elements }: TabReading) =>
  new Map(
    elements.map(({ bounds: _, ...element }) => {
      const { page } = frames.get(element.frameId ?? "") ?? root;
      return [nameKey(element), JSON.stringify([element, page.surroundings[element.ref]])];
    }),
  );

/** Whether a screenshot of one reading is valid for the other: all texts and positions are the same. */
function isAlike(one: TabReading, other: TabReading): boolean {
  const [before, after] = [portraits(one), portraits(other)];
  const places = new Map(other.elements.map((element) => [nameKey(element), element.bounds]));
  const isInPlace = (element: ElementSummary) => {
    const [key, { x, y }] = [nameKey(element), element.bounds];
    const place = places.get(key) ?? { x: Number.NaN, y: 0 };
    const isNear = Math.abs(place.x - x) <= MOST_SWAY && Math.abs(place.y - y) <= MOST_SWAY;
    return isNear && before.get(key) === after.get(key);
  };
  const statesOf = ({ frames }: TabReading) => [...frames.values()].map(({ page }) => page.state).join();
  return statesOf(one) === statesOf(other) && before.size === after.size && one.elements.every(isInPlace);
}

const nameKey = ({ ref, frameId = "" }: Pick<ReferenceTarget, "ref" | "frameId">) => `${ref} ${frameId}`;
