import type { EditAction, KeyPress, NavigationRules, Page, PageEvents, Remove } from "../contract.ts";
import type { Connection, Session } from "../engine/connection.ts";
import type { Targets } from "../engine/targets.ts";
import { scriptText } from "../frame/surrounding.ts";
import { Listeners } from "../listeners.ts";
import { within } from "../waiting.ts";
import { joinPieces, type PageMessage, reportFocus, reportTitle } from "./bridge-scripts.ts";
import { addScript, type ChannelEnd, type ChannelTable, WORLD } from "./channels.ts";
import { limitContextMenu } from "./context-menu.ts";
import { guardKeys, returnKeys, stopWheelZoom, timeAhead } from "./keys.ts";
import { guardDocuments, prepareFrames, refuseOtherSchemes } from "./navigation-guard.ts";

/** The view that shows a page at the moment. It can be lost and replaced; the page stays the same. */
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

/** A press that the keyboard's owner missed while it was lent; "char" when only its character did. */
export interface StrayPress {
  type?: "char";
  text?: string;
  key: string;
  modifiers: number;
  misses: number;
}

export interface PageQuestion {
  kind: "alert" | "confirm" | "prompt";
  site: string;
  text: string;
  field: string;
}

interface PageOptions {
  id: number;
  /** Loaded as soon as a view stands, and again in each that replaces it. */
  url?: string;
  /** Without them the page is a tab's, which cannot speak to the host. */
  bridge?: { channels: ChannelTable; script: string };
  onFocus(): void;
  onKey(press: KeyPress): void;
  onWithheld?(press: KeyPress): void;
  /** Settles before the page tells of a new document or address, and of the end of a load. */
  beforeTelling?(url: string): Promise<void>;
  /** A press that reached a borrowed keyboard and belongs to its owner. */
  onStray?(press: StrayPress): void;
  /** The person clicked into the page. */
  onTaken?(): void;
  /** What a tab's page asks and waits for: answers the text, "" for a plain yes, or null. */
  onQuestion?(question: PageQuestion): Promise<string | null>;
  /** More for the view and each of its frames from other sites, before they load anything. */
  prepareFrame?(session: Session): void;
}

const ABORTED = "net::ERR_ABORTED";
const FAILED = "net::ERR_FAILED";
const PING_EVERY = 10_000;
const HANGS_AFTER = 1000;
const MOST_MISSES = 10;

export class ShellPage implements Page {
  readonly id: number;
  destroyed = false;
  url = "";
  title = "";
  focused = false;
  readonly #options: PageOptions;
  readonly #listeners = new Listeners<PageEvents>();
  /** Told the end of a load: nothing, or the engine's text for its failure. */
  readonly #settled = new Set<(failure: string | undefined) => void>();
  #view: View | undefined;
  #channels: ChannelEnd | undefined;
  #rules: NavigationRules | undefined;
  /** Sessions of the view and of its frames from other sites. */
  readonly frames = new Set<Session>();
  /** The view shows nothing yet, though the page had an address before. */
  #blank = false;
  #crashed = false;
  #loads = 0;
  /** Commands for a view that does not stand yet. */
  #early: ((view: View) => void)[] = [];
  /** Navigations that nobody was told of yet, by frame. */
  readonly #starts = new Map<string, PageEvents["navigationStart"]>();
  #order: Promise<unknown> = Promise.resolve();
  /** Rises with each view, so that what was begun for another one ends. */
  #life = 0;
  #mainFrame = "";
  #driven = false;
  /** Where the layer's own scripts run in each frame. */
  #worlds: [Session, number][] = [];
  #ping: NodeJS.Timeout | undefined;

  constructor(options: PageOptions) {
    this.id = options.id;
    this.url = options.url ?? "";
    this.#options = options;
  }

  get view(): View | undefined {
    return this.#view;
  }

  async load(url: string): Promise<void> {
    if (this.destroyed) throw new Error("The page is gone.");
    const { session } = this.#view ?? (await this.#nextView());
    const number = ++this.#loads;
    await this.leave(session);
    // Another load or a stop came meanwhile.
    if (number !== this.#loads) throw new Error(ABORTED);
    this.#blank = false;
    const settled = this.#nextSettled();
    const { errorText, loaderId } = await session.send("Page.navigate", { url });
    // Without a loader only the fragment changed.
    const failure = errorText ?? (loaderId && (await settled));
    // The listeners hear of it first.
    await this.#order;
    if (!failure) return;
    // A tab's failures are told with its requests.
    if (this.#options.bridge) this.#tellFailure(failure, url);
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

  /** A document whose script never ends would not make room for the next one. */
  async leave(session: Session): Promise<void> {
    if (this.#blank || this.#crashed || this.#options.bridge) return;
    const answer = () =>
      within(session.send("Runtime.evaluate", { expression: "1" }), HANGS_AFTER, "Leaving a page");
    await answer().catch(async () => {
      session.tell("Runtime.terminateExecution");
      // When nothing runs any more, this ends in the place of the next document's first script.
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
    // The actions bear the names of the engine's own editing commands.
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
    if (first) for (const session of this.frames) this.#startGuard(session);
  }

  sendBytes(bytes: Uint8Array): Promise<number> {
    return this.#channels?.sendBytes(bytes) ?? Promise.reject(new Error("The page is gone."));
  }

  on<E extends keyof PageEvents>(event: E, listener: (event: PageEvents[E]) => void): Remove {
    return this.#listeners.on(event, listener);
  }

  /** Takes over a view that shows nothing yet. */
  async attach(view: View): Promise<void> {
    const { session, targetId } = view;
    const life = ++this.#life;
    const { bridge } = this.#options;
    this.#mainFrame = targetId;
    session.tell("Inspector.enable");
    prepareFrames(view.connection, session, (frame) => this.#prepare(frame));
    addScript(session, scriptText(reportFocus), WORLD);
    addScript(session, scriptText(reportTitle), WORLD);
    this.#channels = bridge?.channels.connect(session, this, bridge.script);
    this.#follow(session);
    await session.caughtUp();
    if (life !== this.#life) return;
    this.#view = view;
    this.#blank = true;
    this.#crashed = false;
    this.#watchResponse(session);
    for (const command of this.#early.splice(0)) command(view);
    // The empty document is no place to go back to.
    const forget = () => session.tell("Page.resetNavigationHistory");
    if (bridge) this.load(this.url).then(forget, () => {});
  }

  /** The colours that style sheets ask for; without `dark` the system's. */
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

  /** While a debugger drives the page it always says that it has the keyboard. */
  driven(driven: boolean): void {
    this.#driven = driven;
    if (driven) this.setFocused(false);
    for (const [session, context] of this.#worlds) this.#tellDriven(session, context);
  }

  #tellDriven(session: Session, contextId: number): void {
    session.tell("Runtime.evaluate", { expression: `globalThis.driven = ${this.#driven}`, contextId });
  }

  setFocused(focused: boolean): void {
    if (this.focused === focused) return;
    this.focused = focused;
    this.#options.onFocus();
  }

  /** The view is gone for now. */
  lose(reason: string): void {
    if (!this.#detach()) return;
    this.#settle(FAILED);
    this.#listeners.tell("rendererGone", { reason });
  }

  /** The document is put away on purpose, as when its window is hidden. */
  unload(): void {
    if (!this.#detach()) return;
    this.#settle(ABORTED);
    this.#listeners.tell("navigationStart", { url: "about:blank", mainFrame: true, sameDocument: false });
  }

  destroy(): void {
    if (this.destroyed) return;
    this.#detach();
    this.destroyed = true;
    this.#early = [];
    this.#settle(ABORTED);
    this.#listeners.tell("destroyed", undefined);
    this.#listeners.clear();
  }

  #detach(): boolean {
    const stood = this.#view !== undefined;
    this.#life++;
    this.#view = undefined;
    this.#channels = undefined;
    clearInterval(this.#ping);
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

  #nextSettled(): Promise<string | undefined> {
    return new Promise((resolve) => void this.#settled.add(resolve));
  }

  #settle(failure: string | undefined): void {
    for (const resolve of this.#settled) resolve(failure);
    this.#settled.clear();
  }

  /** What the view and each of its frames from other sites need before they load anything. */
  #prepare(session: Session): void {
    this.frames.add(session);
    session.onEnd(() => this.frames.delete(session));
    const join = joinPieces();
    session.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
      const whole = name === "toHost" ? join(payload) : undefined;
      const messages: PageMessage[] = whole ? JSON.parse(whole) : [];
      for (const message of messages) this.#receive(message, executionContextId);
    });
    if (!this.#options.bridge) {
      session.on("Runtime.executionContextCreated", ({ context }) => {
        if (context.name !== WORLD) return;
        this.#worlds.push([session, context.id]);
        if (this.#driven) this.#tellDriven(session, context.id);
      });
      session.on("Runtime.executionContextDestroyed", ({ executionContextId }) => {
        this.#worlds = this.#worlds.filter(
          (world) => world[0] !== session || world[1] !== executionContextId,
        );
      });
      session.onEnd(() => {
        this.#worlds = this.#worlds.filter((world) => world[0] !== session);
      });
    }
    // Without it no script that is laid in runs.
    session.tell("Page.enable");
    // Without it a binding does not outlive the first document.
    session.tell("Runtime.enable");
    session.tell("Runtime.addBinding", { name: "toHost", executionContextName: WORLD });
    if (!this.#options.bridge) addScript(session, scriptText(returnKeys, "toHost"), WORLD);
    addScript(session, scriptText(guardKeys, "toHost", !this.#options.bridge), WORLD);
    addScript(session, scriptText(refuseOtherSchemes), WORLD);
    addScript(session, scriptText(stopWheelZoom), WORLD);
    addScript(session, scriptText(limitContextMenu), WORLD);
    this.#options.prepareFrame?.(session);
    if (this.#rules) this.#startGuard(session);
  }

  #receive(message: PageMessage, context: number): void {
    const [kind, value] = message;
    if (kind === "key") this.#options.onKey(value as KeyPress);
    else if (kind === "withheld") this.#options.onWithheld?.(value as KeyPress);
    else if (kind === "focus") this.setFocused(value === true && !this.#driven);
    else if (kind === "stray") this.#options.onStray?.(value as StrayPress);
    else if (kind === "taken") this.#options.onTaken?.();
    else if (kind === "title") this.#tellInOrder("title", value as string);
    else this.#channels?.receive(message, context);
  }

  #startGuard(session: Session): void {
    guardDocuments(session, ({ url, frameId, redirect }) => {
      const mainFrame = frameId === this.#mainFrame;
      const allowed = this.#rules?.allow({ url, mainFrame, redirect }) ?? true;
      if (allowed) this.#tellStart(frameId);
      return allowed;
    });
  }

  #tellStart(frameId: string): void {
    const start = this.#starts.get(frameId);
    this.#starts.delete(frameId);
    if (start) this.#tellInOrder("navigationStart", start);
  }

  #follow(session: Session): void {
    const tell = this.#tellInOrder.bind(this);
    const failures = new Map<string, string>();
    let started = { loader: "", url: "" };
    let shown = "";
    // The failure's text comes with the request. The workbench's own pages do without this stream of events.
    if (!this.#options.bridge) {
      session.tell("Network.enable", { maxTotalBufferSize: 0, maxResourceBufferSize: 0 });
      session.on("Page.javascriptDialogOpening", async ({ type, message, defaultPrompt = "" }) => {
        // A page may be left whatever it says.
        const kind = type === "beforeunload" ? undefined : type;
        // An empty frame has no address, and its question would look like the application's own.
        const site = URL.canParse(shown) ? new URL(shown).host : "";
        const question = kind && { kind, site, text: message, field: defaultPrompt };
        const answer = question ? await this.#options.onQuestion?.(question) : "";
        const accepted =
          typeof answer === "string" ? { accept: true, promptText: answer } : { accept: false };
        session.tell("Page.handleJavaScriptDialog", accepted);
      });
      session.on("Network.loadingFailed", ({ requestId, errorText, type }) => {
        if (type !== "Document") return;
        failures.set(requestId, errorText);
        if (errorText === ABORTED && requestId === started.loader) this.#tellFailure(errorText, started.url);
      });
    }
    session.on("Page.frameStartedNavigating", ({ frameId, url, loaderId, navigationType }) => {
      if (frameId === this.#mainFrame) started = { loader: loaderId, url };
      const sameDocument = navigationType.endsWith("ameDocument");
      this.#starts.set(frameId, { url, mainFrame: frameId === this.#mainFrame, sameDocument });
      // One that the rules refuse never starts, so the question comes first.
      if (!this.#rules || sameDocument || !/^https?:/.test(url)) this.#tellStart(frameId);
    });
    session.on("Page.frameNavigated", ({ frame }) => {
      // A page that comes back from the history as it was is not fetched.
      this.#tellStart(frame.id);
      const mainFrame = frame.id === this.#mainFrame;
      const url = frame.url + (frame.urlFragment ?? "");
      if (frame.unreachableUrl) {
        if (this.#options.bridge) return;
        const description = failures.get(frame.loaderId) ?? FAILED;
        tell("loadFailed", { code: -2, description, url: frame.unreachableUrl, mainFrame });
        return;
      }
      failures.clear();
      if (mainFrame) shown = url;
      tell("committed", { url, mainFrame, sameDocument: false });
    });
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      tell("committed", { url, mainFrame: frameId === this.#mainFrame, sameDocument: true });
    });
    let loading = false;
    session.on("Page.frameStartedLoading", ({ frameId }) => {
      // Told for the request and again for the document.
      if (frameId === this.#mainFrame && !loading) tell("loading", true);
      loading ||= frameId === this.#mainFrame;
    });
    session.on("Page.frameStoppedLoading", ({ frameId }) => {
      if (frameId !== this.#mainFrame || !loading) return;
      loading = false;
      tell("loading", false);
      this.#settle(undefined);
    });
    session.on("Page.windowOpen", ({ url }) => this.#rules?.newWindow(url));
    session.on("Inspector.targetReloadedAfterCrash", () => {
      this.#crashed = false;
    });
    session.on("Inspector.targetCrashed", () => {
      this.#crashed = true;
      this.setFocused(false);
      this.#settle(FAILED);
      tell("rendererGone", { reason: "crashed" });
    });
  }

  /** What follows a commit waits with it, so that everything is told in the engine's order. */
  #tellInOrder<E extends keyof PageEvents>(event: E, value: PageEvents[E]): void {
    const { beforeTelling } = this.#options;
    if (beforeTelling) {
      if (event === "committed" || value === false) {
        const urlOf = () => (event === "committed" ? (value as PageEvents["committed"]).url : this.url);
        this.#order = this.#order.then(() => beforeTelling(urlOf())).catch(() => {});
      }
      this.#order = this.#order.then(() => this.#tell(event, value));
    } else this.#tell(event, value);
  }

  #tell<E extends keyof PageEvents>(event: E, value: PageEvents[E]): void {
    if (event === "title") this.title = value as PageEvents["title"];
    if (event === "committed") {
      const { url, mainFrame } = value as PageEvents["committed"];
      if (mainFrame) this.url = url;
    }
    this.#listeners.tell(event, value);
  }

  #tellFailure(description: string, url: string): void {
    const code = description === ABORTED ? -3 : -2;
    this.#listeners.tell("loadFailed", { code, description, url, mainFrame: true });
  }

  /** A page that does not answer a trivial question in time hangs. */
  #watchResponse(session: Session): void {
    let waiting = false;
    let told = false;
    this.#ping = setInterval(async () => {
      if (waiting) {
        if (!told) this.#listeners.tell("unresponsive", undefined);
        told = true;
        return;
      }
      waiting = true;
      await session.send("Runtime.evaluate", { expression: "1" }).catch(() => {});
      waiting = false;
      if (told && this.#view?.session === session) this.#listeners.tell("responsive", undefined);
      told = false;
    }, PING_EVERY);
    this.#ping.unref();
  }
}
