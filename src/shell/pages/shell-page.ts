import type { EditAction, KeyPress, NavigationRules, Page, PageEvents, Remove } from "../contract.ts";
import type { Connection, Session } from "../engine/connection.ts";
import type { Targets } from "../engine/targets.ts";
import { scriptText } from "../frame/surrounding.ts";
import { Listeners } from "../listeners.ts";
import { within } from "../waiting.ts";
import { type PageMessage, reportFocus, reportTitle } from "./bridge-scripts.ts";
import { addScript, type ChannelEnd, type ChannelTable, WORLD } from "./channels.ts";
import { FrameScripts } from "./frame-scripts.ts";
import { watchResponse } from "./heartbeat.ts";
import { timeAhead } from "./keys.ts";
import { prepareFrames } from "./navigation-guard.ts";
import { ABORTED, FAILED, NavigationReport, type SiteRequests } from "./navigation-report.ts";

/** The view that shows a page at present. It can be lost and replaced, while the page object stays. */
export interface View {
  connection: Connection;
  targets: Targets;
  session: Session;
  targetId: string;
  reload(): void;
  /** Settles when the view has the keyboard. */
  focus(): Promise<void>;
  zoom(step: "in" | "out" | "reset"): void;
}

/**
 * A key press that the person's page missed while its keyboard was borrowed; "char" if it missed only the character.
 */
export interface StrayPress {
  type?: "char";
  text?: string;
  key: string;
  modifiers: number;
  misses: number;
}

interface PageOptions {
  id: number;
  /** The address that is loaded as soon as a view exists, and again in each later one. */
  url?: string;
  /** Absent for a tab's page, which can't communicate with the host. */
  bridge?: { channels: ChannelTable; script: string };
  onFocus(): void;
  onKey(press: KeyPress): void;
  onWithheld?(press: KeyPress): void;
  /** Settles before the page reports a new document or address, or the end of a load. */
  beforeTelling?(url: string, isLatest: () => boolean): Promise<void>;
  /** A key press arrived while the keyboard was borrowed, and belongs to the person's page. */
  onStray?(press: StrayPress): void;
  /** The person clicked into the page. */
  onTaken?(): void;
  /** The application starts a navigation, not the page itself. */
  onLed?(): void;
  /** Handles the requests of a tab's page. */
  site?: SiteRequests;
  /** Further preparation of the view and each of its frames from other sites, before they load anything. */
  prepareFrame?(session: Session): void;
}

const HANGS_AFTER = 1000;
const MOST_MISSES = 10;
/** Once no debugger controls a page any more, it says within this time that it has lost the keyboard. */
const RELEASED_AFTER = 200;

export class ShellPage implements Page {
  readonly id: number;
  destroyed = false;
  url = "";
  title = "";
  focused = false;
  /** What the page itself says. While a debugger controls it, it always says so. */
  #saysFocused = false;
  readonly #options: PageOptions;
  readonly #listeners = new Listeners<PageEvents>();
  readonly #scripts: FrameScripts;
  readonly #report: NavigationReport;
  #view: View | undefined;
  #channels: ChannelEnd | undefined;
  #rules: NavigationRules | undefined;
  /** The view is still empty, though the page already had an address. */
  #blank = false;
  #crashed = false;
  #loads = 0;
  /** Commands that wait until there is a view. */
  #early: ((view: View) => void)[] = [];
  /** Increases with each view, so that work for an earlier one ends. */
  #life = 0;
  #stopPings = () => {};

  constructor(options: PageOptions) {
    this.id = options.id;
    this.url = options.url ?? "";
    this.#options = options;
    const { bridge, site, beforeTelling, prepareFrame } = options;
    this.#scripts = new FrameScripts({
      isTab: !bridge,
      receive: (message, context) => this.#receive(message, context),
      prepareFrame: (session) => {
        prepareFrame?.(session);
        if (this.#rules) this.#report.guard(session);
      },
    });
    this.#report = new NavigationReport({
      tell: (event, value) => this.#tell(event, value),
      rules: () => this.#rules,
      url: () => this.url,
      beforeTelling,
      siteOf: (frameId) => this.#scripts.siteOf(frameId),
      site,
    });
  }

  /** Sessions of the view and of its frames from other sites. */
  get frames(): ReadonlySet<Session> {
    return this.#scripts.sessions;
  }

  get view(): View | undefined {
    return this.#view;
  }

  async load(url: string): Promise<void> {
    if (this.destroyed) throw new Error("The page is gone.");
    const { session } = this.#view ?? (await this.#nextView());
    const number = ++this.#loads;
    await this.leave(session);
    // Another load or a stop has replaced this one.
    if (number !== this.#loads) throw new Error(ABORTED);
    this.#blank = false;
    const settled = this.#report.nextEnd();
    const { errorText, loaderId } = await session.send("Page.navigate", { url });
    // Without a loader, only the fragment has changed.
    const failure = errorText ?? (loaderId && (await settled));
    // Report the events before this promise settles.
    await this.#report.told;
    if (!failure) return;
    // A tab's failures are reported through its network events.
    if (this.#options.bridge) this.#report.fail(failure, url);
    throw new Error(failure);
  }

  reload(): void {
    if (this.#blank && this.url) this.load(this.url).catch(() => {});
    else {
      this.#do(async (view) => {
        await this.leave(view.session);
        view.reload();
      });
    }
  }

  /** Stops a page's script that never ends, since the next document could not load. */
  async leave(session: Session): Promise<void> {
    this.#options.onLed?.();
    if (this.#blank || this.#crashed || this.#options.bridge) return;
    const answer = () =>
      within(session.send("Runtime.evaluate", { expression: "1" }), HANGS_AFTER, "Leaving a page");
    await answer().catch(async () => {
      session.tell("Runtime.terminateExecution");
      // If no script is running any more, the termination would hit the next document's first script. This command
      // takes it instead.
      await answer().catch(() => {});
    });
  }

  stop(): void {
    this.#loads++;
    this.#do(({ session }) => session.tell("Page.stopLoading"));
  }

  focus(): void {
    this.#do((view) => void view.focus());
  }

  zoom(step: "in" | "out" | "reset"): void {
    this.#do((view) => view.zoom(step));
  }

  edit(action: EditAction): void {
    // The actions have the names of the engine's own editing commands.
    this.#do(({ session }) =>
      session.tell("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: [action] }),
    );
  }

  speak(isWanted: boolean): void {
    const speaking = "speechSynthesis.speak(new SpeechSynthesisUtterance(getSelection().toString()))";
    const expression = `speechSynthesis.cancel();${isWanted ? speaking : ""}`;
    this.#do(({ session }) => session.tell("Runtime.evaluate", { expression }));
  }

  send(channel: string, value?: unknown): void {
    if (this.destroyed) throw new Error("The page is gone.");
    this.#channels?.send(channel, value);
  }

  guard(rules: NavigationRules): void {
    const first = !this.#rules;
    this.#rules = rules;
    if (first) for (const session of this.frames) this.#report.guard(session);
  }

  sendBytes(bytes: Uint8Array): Promise<number> {
    return this.#channels?.sendBytes(bytes) ?? Promise.reject(new Error("The page is gone."));
  }

  on<E extends keyof PageEvents>(event: E, listener: (event: PageEvents[E]) => void): Remove {
    return this.#listeners.on(event, listener);
  }

  /** Connects the page with a view that is still empty. */
  async attach(view: View): Promise<void> {
    const { session, targetId } = view;
    const life = ++this.#life;
    const { bridge } = this.#options;
    session.tell("Inspector.enable");
    prepareFrames(view.connection, session, (frame) => this.#scripts.prepare(frame));
    addScript(session, scriptText(reportFocus), WORLD);
    addScript(session, scriptText(reportTitle), WORLD);
    this.#channels = bridge?.channels.connect(session, this, bridge.script);
    this.#report.follow(session, targetId);
    this.#followCrashes(session);
    await session.caughtUp();
    if (life !== this.#life) return;
    this.#view = view;
    this.#blank = true;
    this.#crashed = false;
    this.#stopPings = watchResponse(session, (event) => this.#listeners.tell(event, undefined));
    for (const command of this.#early.splice(0)) command(view);
    // Removes the empty document from the history.
    const forget = () => session.tell("Page.resetNavigationHistory");
    if (bridge) this.load(this.url).then(forget, () => {});
  }

  /** Sets the colour scheme that style sheets see; without `dark` the system's. */
  paint(dark: boolean | undefined): void {
    const features =
      dark === undefined ? [] : [{ name: "prefers-color-scheme", value: dark ? "dark" : "light" }];
    this.#view?.session.tell("Emulation.setEmulatedMedia", { features });
  }

  press(stray: StrayPress): void {
    const { misses, ...press } = stray;
    if (misses > MOST_MISSES) return;
    const { key, modifiers } = press;
    const character = key === "Enter" ? "\r" : [...key].length === 1 && !(modifiers & 6) ? key : undefined;
    const type = (event: object) =>
      this.#view?.session.tell("Input.dispatchKeyEvent", {
        ...press,
        ...event,
        timestamp: timeAhead(misses + 1),
      } as {
        type: "char";
      });
    if (press.type) type({});
    else {
      type({ type: "keyDown", ...(character && { text: character }) });
      type({ type: "keyUp" });
    }
  }

  driven(driven: boolean): void {
    this.#scripts.driven = driven;
    if (driven) this.setFocused(false);
    // The person may have come into the page in that very moment: then it has nothing new to say.
    else setTimeout(() => this.#saysFocused && this.#followFocus(), RELEASED_AFTER).unref();
  }

  #followFocus(): void {
    this.setFocused(this.#saysFocused && !this.#scripts.driven);
  }

  setFocused(focused: boolean): void {
    if (this.focused === focused) return;
    this.focused = focused;
    this.#options.onFocus();
  }

  /** The view is lost, and may be replaced later. */
  lose(reason: string): void {
    if (!this.#detach()) return;
    this.#report.settle(FAILED);
    this.#listeners.tell("rendererGone", { reason });
  }

  /** The document is unloaded on purpose, for instance when its window is hidden. */
  unload(): void {
    if (!this.#detach()) return;
    this.#report.settle(ABORTED);
    this.#listeners.tell("navigationStart", { url: "about:blank", mainFrame: true, sameDocument: false });
  }

  destroy(): void {
    if (this.destroyed) return;
    this.#detach();
    this.destroyed = true;
    this.#early = [];
    this.#report.settle(ABORTED);
    this.#listeners.tell("destroyed", undefined);
    this.#listeners.clear();
  }

  #detach(): boolean {
    const stood = this.#view !== undefined;
    this.#life++;
    this.#view = undefined;
    this.#channels = undefined;
    this.#stopPings();
    this.#saysFocused = false;
    this.setFocused(false);
    return stood;
  }

  #do(command: (view: View) => void): void {
    if (this.#view) command(this.#view);
    else if (!this.destroyed) this.#early.push(command);
  }

  #nextView(): Promise<View> {
    return new Promise((resolve, reject) => {
      this.#early.push(resolve);
      const remove = this.#listeners.on("destroyed", () => reject(new Error("The page is gone.")));
      this.#early.push(remove);
    });
  }

  #receive(message: PageMessage, context: number): void {
    const [kind, value] = message;
    if (kind === "key") this.#options.onKey(value as KeyPress);
    else if (kind === "withheld") this.#options.onWithheld?.(value as KeyPress);
    else if (kind === "focus") {
      this.#saysFocused = value === true;
      this.#followFocus();
    } else if (kind === "stray") this.#options.onStray?.(value as StrayPress);
    else if (kind === "taken") this.#options.onTaken?.();
    else if (kind === "title") this.#report.tellInOrder("title", value as string);
    else if (kind === "download" || kind === "print") this.#report.refuse(kind);
    else this.#channels?.receive(message, context);
  }

  #followCrashes(session: Session): void {
    session.on("Inspector.targetReloadedAfterCrash", () => {
      this.#crashed = false;
    });
    session.on("Inspector.targetCrashed", () => {
      this.#crashed = true;
      this.#report.settle(FAILED);
      this.#report.tellInOrder("rendererGone", { reason: "crashed" });
      // Who hears of it can still see that the person was in the page.
      void this.#report.told.then(() => this.setFocused(false));
    });
  }

  #tell<E extends keyof PageEvents>(event: E, value: PageEvents[E]): void {
    if (event === "title") this.title = value as PageEvents["title"];
    if (event === "committed") {
      const { url, mainFrame } = value as PageEvents["committed"];
      if (mainFrame) this.url = url;
    }
    this.#listeners.tell(event, value);
  }
}
