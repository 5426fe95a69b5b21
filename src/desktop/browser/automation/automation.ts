import { setTimeout as pause } from "node:timers/promises";
import type { BrowserHost, BrowserObservation } from "../../../host/tools/browser.ts";
import type { BrowserAction } from "../../../host/tools/browser-action.ts";
import { deferred } from "../../../host/waiting/deferred.ts";
import type {
  BrowserAutomationState,
  BrowserControlRequest,
  BrowserTabSummary,
} from "../../../shared/browser/browser-state.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { cutText } from "../../../shared/text/cut-text.ts";
import { browserAddress, MAX_LISTED_LENGTH } from "../address.ts";
import { PageController } from "../page/page-controller.ts";
import type { BrowserTab, BrowserTabs } from "../tabs/browser-tabs.ts";

const MAX_PENDING = 32;
const ACTION_LIMIT_MS = 20_000;
const READY_LIMIT_MS = 5000;
const LOOK_EVERY_MS = 25;

const CANCELLED = "Browser action was cancelled.";
const NOT_STARTED = "Browser action was cancelled before dispatch.";
const GIVEN_UP =
  "Browser action was cancelled. Its effects may already have occurred; inspect the page before retrying.";
const UNAVAILABLE = "Browser session is unavailable.";
const FOREIGN_TAB = "Tab belongs to another session.";

/** A session that uses the browser. */
interface AgentSession {
  /** The person has taken control of its pages. */
  isPaused: boolean;
  /** Its waiting and running commands. */
  commands: Set<Command>;
}

interface Command {
  session: AgentSession;
  action: BrowserAction;
  /** Requested by the person in the panel. */
  isManual: boolean;
  abort: AbortController;
}

interface AutomationOptions {
  tabs: BrowserTabs;
  sessionExists(id: string): boolean;
  publish(state: BrowserAutomationState): void;
}

/** Lets agents use the tabs: one action at a time in the whole browser, and none while the person is in control. */
export class BrowserAutomation implements BrowserHost {
  readonly #options: AutomationOptions;
  readonly #tabs: BrowserTabs;
  readonly #sessions = new Map<string, AgentSession>();
  readonly #controllers = new Map<string, PageController>();
  readonly #activities = new Map<string, Pick<BrowserTabSummary, "activity" | "viewport">>();
  #pending = 0;
  /** Settles when the last waiting command has had its turn. */
  #turns: Promise<unknown> = Promise.resolve();
  #isDisposed = false;

  constructor(options: AutomationOptions) {
    this.#options = options;
    this.#tabs = options.tabs;
  }

  async execute(sessionId: string, action: BrowserAction, signal: AbortSignal): Promise<BrowserObservation> {
    if (action.sessionId !== sessionId) throw new Error("Browser session identity mismatch.");
    return this.#enqueue(action, signal, false);
  }

  async nameOf(action: BrowserAction, signal: AbortSignal): Promise<string | undefined> {
    if (!("target" in action)) return undefined;
    // The person can decide without the element's name too.
    return this.#controllers
      .get(action.tabId)
      ?.nameOf(action.target, signal)
      .catch(() => undefined);
  }

  async siteOf(action: BrowserAction, signal: AbortSignal): Promise<string | undefined> {
    if (!("tabId" in action) || "url" in action) return undefined;
    const site = await this.#controllers.get(action.tabId ?? "")?.siteOf(action, signal);
    if (site) return site;
    const url = this.#tabs.find(action.tabId ?? "")?.view.page.url ?? "";
    return URL.canParse(url) ? new URL(url).host || undefined : undefined;
  }

  state(): BrowserAutomationState {
    const tabs = this.#tabs.all.map((tab) => this.#summary(tab));
    const active = tabs.find(({ id }) => id === this.#tabs.current?.id);
    return {
      sessionId: active?.sessionId ?? null,
      activeTabId: active?.id ?? null,
      tabs,
      paused: active?.paused ?? false,
      activity: active?.activity ?? null,
      viewport: active?.viewport ?? null,
    };
  }

  changed(): void {
    this.#options.publish(this.state());
  }

  /** Called when a tab may have another place, size or visibility. */
  placed(tab: BrowserTab): void {
    if (!this.#controllers.get(tab.id)?.placed()) return;
    const activity = this.#activities.get(tab.id);
    if (activity) activity.viewport = null;
    this.changed();
  }

  /** Called when the person acts on a session's pages, which makes the agent wait; by default for the visible tab. */
  takeControl(sessionId = this.#tabs.current?.sessionId): void {
    if (!sessionId || this.#isDisposed || !this.#options.sessionExists(sessionId)) return;
    const session = this.#session(sessionId);
    session.isPaused = true;
    for (const command of session.commands) command.abort.abort();
    for (const { id } of this.#tabsOf(sessionId)) this.#controllers.get(id)?.letGo();
    this.changed();
  }

  async control(request: BrowserControlRequest): Promise<BrowserAutomationState> {
    const { command, tabId, sessionId } = request;
    const tab = tabId === undefined ? this.#tabs.current : this.#tabs.find(tabId);
    if (tabId !== undefined && !tab) throw new Error("Unknown browser tab.");
    if (command !== "attach" && sessionId !== undefined && tab && tab.sessionId !== sessionId) {
      throw new Error(FOREIGN_TAB);
    }
    switch (command) {
      case "attach":
        this.#attach(tab, sessionId);
        break;
      case "take_control":
        this.takeControl(tab?.sessionId ?? sessionId);
        break;
      case "resume":
        if (!tab?.sessionId) throw new Error("No attached browser session.");
        this.#session(tab.sessionId).isPaused = false;
        break;
      case "select_tab":
        if (!tab) throw new Error("Unknown browser tab.");
        this.#tabs.select(tab);
        break;
      case "close_tab": {
        if (!tab) throw new Error("Unknown browser tab.");
        if (tab.sessionId) this.takeControl(tab.sessionId);
        if (!(await tab.navigation.leave())) break;
        this.#close(tab);
        const session = this.#sessions.get(tab.sessionId ?? "");
        // Without a page, the person would have nothing to give back to the agent.
        if (session && this.#tabsOf(tab.sessionId ?? "").length === 0) session.isPaused = false;
        break;
      }
      case "resize": {
        if (!tab?.sessionId) throw new Error("Attach this tab before resizing its viewport.");
        this.takeControl(tab.sessionId);
        const { width = Number.NaN, height = Number.NaN } = request;
        const resize = { action: "resize_viewport", tabId: tab.id, width, height } as const;
        await this.#enqueue({ ...resize, sessionId: tab.sessionId }, new AbortController().signal, true);
        break;
      }
      default:
        throw new Error("Unknown browser control.");
    }
    this.changed();
    return this.state();
  }

  /** Ends a session's use of the browser and closes its tabs. `spared` is the command that requested this. */
  releaseSession(sessionId: string, spared?: AbortSignal): void {
    const session = this.#sessions.get(sessionId);
    if (!session) return;
    for (const { abort } of session.commands) if (abort.signal !== spared) abort.abort();
    for (const tab of this.#tabsOf(sessionId)) this.#close(tab);
    this.#sessions.delete(sessionId);
    this.changed();
  }

  /** Moves the session's tabs to its new id. */
  moveSession(from: string, to: string): void {
    const session = this.#sessions.get(from);
    if (!session) return;
    for (const { abort } of session.commands) abort.abort();
    this.#sessions.delete(from);
    this.#sessions.set(to, session);
    for (const tab of this.#tabsOf(from)) tab.sessionId = to;
    this.changed();
  }

  /** Ends the use of the browser by archived sessions. */
  releaseArchived(isArchived: (sessionId: string) => boolean): void {
    for (const sessionId of [...this.#sessions.keys()])
      if (isArchived(sessionId)) this.releaseSession(sessionId);
  }

  /** Ends every session's use of the browser. */
  clear(): void {
    for (const sessionId of [...this.#sessions.keys()]) this.releaseSession(sessionId);
    for (const controller of this.#controllers.values()) controller.dispose();
    this.#controllers.clear();
    this.#activities.clear();
  }

  dispose(): void {
    this.#isDisposed = true;
    this.clear();
  }

  #session(sessionId: string): AgentSession {
    if (this.#isDisposed || !this.#options.sessionExists(sessionId)) throw new Error(UNAVAILABLE);
    const session = this.#sessions.get(sessionId) ?? { isPaused: false, commands: new Set() };
    this.#sessions.set(sessionId, session);
    return session;
  }

  async #enqueue(action: BrowserAction, signal: AbortSignal, isManual: boolean): Promise<BrowserObservation> {
    const session = this.#session(action.sessionId);
    if (signal.aborted) throw new Error(NOT_STARTED);
    const abort = new AbortController();
    const command: Command = { session, action, isManual, abort };
    refuseWhilePaused(command);
    if (this.#pending >= MAX_PENDING) {
      throw new Error("Browser action queue is full. Wait for pending actions to finish.");
    }
    const cancel = () => abort.abort();
    signal.addEventListener("abort", cancel, { once: true });
    session.commands.add(command);
    this.#pending++;
    const before = this.#turns;
    const { promise: ended, resolve: end } = deferred();
    // A command that is cancelled while waiting must not let the next one overtake earlier ones.
    this.#turns = before.then(() => ended);
    try {
      await Promise.race([before, failWhenAborted(abort.signal, NOT_STARTED)]);
      return await this.#dispatch(command);
    } finally {
      end();
      this.#pending--;
      session.commands.delete(command);
      signal.removeEventListener("abort", cancel);
    }
  }

  async #dispatch(command: Command): Promise<BrowserObservation> {
    const { session, action, abort } = command;
    const { signal } = abort;
    if (signal.aborted) throw new Error(NOT_STARTED);
    if (this.#session(action.sessionId) !== session) throw new Error(UNAVAILABLE);
    refuseWhilePaused(command);
    let active: BrowserTab | undefined;
    const begin = (tab: BrowserTab) => {
      active = tab;
      this.#tabs.setExecuting(tab, true);
      const viewport = this.#activities.get(tab.id)?.viewport ?? null;
      this.#activities.set(tab.id, { activity: action.action, viewport });
      this.changed();
    };
    const timer = setTimeout(() => abort.abort(), ACTION_LIMIT_MS);
    try {
      // The caller does not wait any longer. A cancelled action notices that at its next step and changes nothing
      // more.
      const answer = await Promise.race([
        this.#perform(action, signal, begin),
        failWhenAborted(signal, GIVEN_UP),
      ]);
      if (signal.aborted) throw new Error(CANCELLED);
      return answer;
    } finally {
      clearTimeout(timer);
      const activity = active && this.#activities.get(active.id);
      if (activity) activity.activity = null;
      if (active) this.#tabs.setExecuting(active, false);
      this.changed();
    }
  }

  /** There must be no `await` before `begin`: an action cancelled by then would never end on its tab. */
  async #perform(
    action: BrowserAction,
    signal: AbortSignal,
    begin: (tab: BrowserTab) => void,
  ): Promise<BrowserObservation> {
    const { sessionId } = action;
    switch (action.action) {
      case "release_session":
        this.releaseSession(sessionId, signal);
        return { sessionId, message: "Browser session released.", tabs: [] };
      case "attach_session":
        if (action.tabId !== undefined) this.#ownedTab(sessionId, action.tabId);
        return this.#tabList(sessionId, action.tabId);
      case "list_tabs":
        return this.#tabList(sessionId);
      case "close_tab":
        this.#close(this.#ownedTab(sessionId, action.tabId));
        return { sessionId, tabId: action.tabId, message: "Tab closed." };
    }
    const tab =
      action.action === "open_tab"
        ? this.#open(sessionId, action.url)
        : this.#ownedTab(sessionId, action.tabId);
    begin(tab);
    const destination =
      action.action === "reload" ? tab.navigation.state.url : "url" in action ? action.url : undefined;
    if (destination !== undefined) await this.#navigate(tab, destination, signal);
    await this.#untilUsable(tab, signal);
    const onPage =
      destination === undefined ? action : ({ action: "read_page", sessionId, tabId: tab.id } as const);
    const page = await this.#controller(tab).execute(onPage, signal);
    const activity = this.#activities.get(tab.id);
    if (activity) activity.viewport = page.viewport;
    return page;
  }

  #open(sessionId: string, url: string): BrowserTab {
    if (!browserAddress(url)) throw new Error("open_tab requires an HTTP(S) URL without credentials.");
    return this.#tabs.open(sessionId);
  }

  async #navigate(tab: BrowserTab, url: string, signal: AbortSignal): Promise<void> {
    if (!browserAddress(url)) {
      throw new Error("Only HTTP(S) browser destinations without credentials are allowed.");
    }
    const stop = () => tab.navigation.stop();
    signal.addEventListener("abort", stop, { once: true });
    await tab.navigation.navigate(url).finally(() => signal.removeEventListener("abort", stop));
    if (!this.#tabs.find(tab.id)) throw new Error("Browser tab was closed.");
    const { error } = tab.navigation.state;
    if (error) throw new Error(`Browser navigation failed: ${error.description ?? error.code}`);
  }

  async #untilUsable(tab: BrowserTab, signal: AbortSignal): Promise<void> {
    const { sessionId } = tab;
    for (const end = Date.now() + READY_LIMIT_MS; ; await pause(LOOK_EVERY_MS)) {
      if (signal.aborted) throw new Error(CANCELLED);
      if (!sessionId || !this.#options.sessionExists(sessionId)) throw new Error(UNAVAILABLE);
      this.#ownedTab(sessionId, tab.id);
      if (this.#tabs.isUsable(tab)) return;
      const { error, loading } = tab.navigation.state;
      if (Date.now() >= end || (error && !loading)) {
        throw new Error("Browser tab is not ready for automation. Check its page and viewport.");
      }
    }
  }

  #controller(tab: BrowserTab): PageController {
    const known = this.#controllers.get(tab.id);
    if (known) return known;
    const controller = new PageController({
      view: tab.view,
      isUsable: () => this.#tabs.isUsable(tab),
      untilUsable: (signal) => this.#untilUsable(tab, signal),
      isShown: () => this.#tabs.isShown(tab),
      size: () => tab.bounds,
    });
    this.#controllers.set(tab.id, controller);
    // A page can also disappear without its tab being closed here.
    tab.view.page.on("destroyed", () => this.#forget(tab));
    return controller;
  }

  #attach(tab: BrowserTab | undefined, sessionId: string | undefined): void {
    if (!tab || !sessionId) throw new Error("Select a task and tab to attach.");
    this.#session(sessionId);
    if (tab.sessionId !== null && tab.sessionId !== sessionId) throw new Error(FOREIGN_TAB);
    // The person has not been looking at this page, and may want to see it before the agent acts.
    if (tab !== this.#tabs.current) this.takeControl(sessionId);
    tab.sessionId = sessionId;
    this.#tabs.select(tab);
  }

  #close(tab: BrowserTab): void {
    this.#forget(tab);
    this.#tabs.close(tab);
  }

  #forget({ id }: BrowserTab): void {
    this.#controllers.get(id)?.dispose();
    this.#controllers.delete(id);
    this.#activities.delete(id);
  }

  #ownedTab(sessionId: string, tabId: string): BrowserTab {
    const tab = this.#tabs.find(tabId);
    if (tab?.sessionId === sessionId && !tab.view.page.destroyed) return tab;
    throw new Error("Tab is not attached to this browser session. Attach user tabs in the browser panel.");
  }

  #tabsOf(sessionId: string): BrowserTab[] {
    return this.#tabs.all.filter((tab) => tab.sessionId === sessionId);
  }

  #tabList(sessionId: string, tabId?: string): BrowserObservation {
    const own = this.#tabsOf(sessionId);
    const paused = this.#sessions.get(sessionId)?.isPaused ?? false;
    return {
      sessionId,
      ...(tabId !== undefined && { tabId }),
      session: { sessionId, paused, tabIds: own.map(({ id }) => id) },
      tabs: own.map((tab) => {
        const { url, title } = this.#summary(tab);
        return { tabId: tab.id, url, title, attached: true, active: tab === this.#tabs.current };
      }),
      message: "Open a tab with open_tab, or have the user attach an existing tab from the browser panel.",
    };
  }

  #summary({ id, sessionId, navigation }: BrowserTab): BrowserTabSummary {
    const { url, title } = navigation.state;
    const paused = this.#sessions.get(sessionId ?? "")?.isPaused ?? false;
    const { activity = null, viewport = null } = this.#activities.get(id) ?? {};
    return { id, sessionId, url: cutText(url, MAX_LISTED_LENGTH), title, paused, activity, viewport };
  }
}

/** Throws while the person is in control, except for actions that don't touch a page. */
function refuseWhilePaused({ session, action, isManual }: Command): void {
  if (!session.isPaused || isManual || ["list_tabs", "release_session"].includes(action.action)) return;
  // The agent tells the person which button to press.
  const button = t("Devolver ao agente", "Give back to the agent");
  throw new Error(
    `Browser is under manual control until the person presses "${button}" in the browser panel.`,
  );
}

function failWhenAborted(signal: AbortSignal, message: string): Promise<never> {
  return new Promise((_, reject) => {
    const fail = () => reject(new Error(message));
    if (signal.aborted) fail();
    else signal.addEventListener("abort", fail, { once: true });
  });
}
