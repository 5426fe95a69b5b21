import { randomUUID } from "node:crypto";
import {
  type BrowserBounds,
  type BrowserState,
  EMPTY_BROWSER_STATE,
  type ForwardedShortcut,
  MAX_BROWSER_TABS,
} from "../../../shared/browser/browser-state.ts";
import type { Partition, Remove, ShellWindow, Size, TabView } from "../../../shell/contract.ts";
import type { BrowserHistory } from "../history.ts";
import { belongsToWorkbench } from "../workbench-keys.ts";
import { TabNavigation } from "./tab-navigation.ts";

/** The size of an agent's tab that was never shown. */
const UNSEEN_SIZE: Size = { width: 1280, height: 720 };
/** A hidden page keeps its size, within the limits for an agent. */
const SMALLEST: Size = { width: 240, height: 200 };
const LARGEST: Size = { width: 2560, height: 1800 };
/** A hidden page stays rendered for this long after an action, since the agent often continues soon. */
const DRAWN_AFTER_ACTION_MS = 60_000;

export interface BrowserTab {
  readonly id: string;
  /** The session whose agent may use the tab; null for one of the person's own. */
  sessionId: string | null;
  readonly view: TabView;
  readonly navigation: TabNavigation;
  /** The view's last place. */
  bounds: BrowserBounds | null;
  sight: Parameters<TabView["setState"]>[0];
  /** Rendered even while it is hidden. */
  isDrawn: boolean;
  rest?: NodeJS.Timeout | undefined;
}

interface BrowserTabsOptions {
  window(): ShellWindow | undefined;
  partition: Partition;
  history: BrowserHistory;
  home: string;
  /** Sends the visible tab's state to the page. */
  showState(state: BrowserState): void;
  pressed(shortcut: ForwardedShortcut): void;
  /** Called when a tab, or the choice of the visible one, has changed. */
  changed(): void;
  /** Called when the place or visibility of a tab may have changed. */
  placed(tab: BrowserTab): void;
  /** Called before the tabs of a closed window are removed. */
  windowClosed(): void;
}

/** The tabs of the window, and the panel that shows one of them. */
export class BrowserTabs {
  readonly #options: BrowserTabsOptions;
  readonly #tabs = new Map<string, BrowserTab>();
  #window: ShellWindow | undefined;
  #letGo: Remove[] = [];
  #current: BrowserTab | undefined;
  /** The panel's session, place and visibility. */
  #sessionId: string | null = null;
  #bounds: BrowserBounds | null = null;
  #isVisible = false;
  /** For each session in the panel, the tab that was last visible. */
  #selected = new Map<string | null, string>();

  constructor(options: BrowserTabsOptions) {
    this.#options = options;
  }

  get all(): BrowserTab[] {
    return [...this.#tabs.values()];
  }

  get current(): BrowserTab | undefined {
    return this.#current;
  }

  get isFull(): boolean {
    return this.#tabs.size >= MAX_BROWSER_TABS;
  }

  find(id: string): BrowserTab | undefined {
    return this.#tabs.get(id);
  }

  /**
   * Opens a tab for the person (null) or for an agent. An agent's tab is only shown if the panel has none, and doesn't
   * take the place of a page in which the person is.
   */
  open(sessionId: string | null): BrowserTab {
    if (this.isFull) {
      throw new Error(`Close a browser tab before opening another. The limit is ${MAX_BROWSER_TABS}.`);
    }
    const { partition, history, home, pressed } = this.#options;
    const view = this.#hold().addTab(partition);
    const navigation = new TabNavigation(view, { history, home, changed: () => this.#stateChanged(tab) });
    const tab: BrowserTab = {
      ...{ id: randomUUID(), sessionId, view, navigation },
      ...{ bounds: null, sight: "hidden", isDrawn: false },
    };
    this.#tabs.set(tab.id, tab);
    view.forwardKeys(belongsToWorkbench, ({ composing, ...press }) => pressed(press));
    view.page.on("destroyed", () => this.close(tab));
    const shown = this.#current;
    const isFree = this.#isVisible && !shown?.sessionId && !shown?.view.page.focused;
    const isWanted = sessionId === null || (sessionId === this.#sessionId && isFree);
    if (isWanted) this.select(tab);
    else this.#place(tab);
    return tab;
  }

  select(tab: BrowserTab): void {
    const previous = this.#current;
    this.#current = tab;
    this.#selected.set(this.#sessionId, tab.id);
    if (previous && previous !== tab) this.#place(previous);
    this.#stateChanged(tab);
  }

  close(tab: BrowserTab): void {
    if (!this.#tabs.delete(tab.id)) return;
    clearTimeout(tab.rest);
    tab.navigation.dispose();
    for (const [sessionId, id] of this.#selected) if (id === tab.id) this.#selected.delete(sessionId);
    // An agent can close a page in which the person is.
    if (tab.view.page.focused) this.#options.showState({ ...EMPTY_BROWSER_STATE, hadKeyboard: true });
    tab.view.close();
    if (this.#current === tab) this.#show(this.all.find(({ sessionId }) => sessionId === this.#sessionId));
    this.#options.changed();
  }

  closeAll(): void {
    for (const tab of this.all) this.close(tab);
  }

  setBounds(bounds: BrowserBounds): void {
    this.#bounds = bounds;
    if (this.#current) this.#place(this.#current);
  }

  setVisible(isVisible: boolean): void {
    this.#isVisible = isVisible;
    if (this.#current) this.#place(this.#current);
  }

  /** Sets the panel's session; the page then reports again when the panel is visible. */
  setSession(sessionId: string | null): void {
    if (sessionId !== this.#sessionId) this.#isVisible = false;
    this.#sessionId = sessionId;
    const remembered = this.#tabs.get(this.#selected.get(sessionId) ?? "");
    const isFitting = remembered && (remembered.sessionId === null || remembered.sessionId === sessionId);
    const own = this.all.find((tab) => sessionId !== null && tab.sessionId === sessionId);
    this.#show(isFitting ? remembered : (own ?? this.all.find((tab) => tab.sessionId === null)));
  }

  /** Whether the person sees the page. */
  isShown(tab: BrowserTab): boolean {
    const { ready, error } = tab.navigation.state;
    return tab === this.#current && this.#isVisible && ready && error === null && this.#panel() !== null;
  }

  /** Whether there is a page on which an agent can act. */
  isUsable(tab: BrowserTab): boolean {
    const { ready, error } = tab.navigation.state;
    const isOpen = this.#tabs.has(tab.id) && !tab.view.page.destroyed;
    return isOpen && ready && error === null && tab.bounds !== null;
  }

  /** Renders the page while an agent acts on it, even if it is hidden. */
  setExecuting(tab: BrowserTab, isExecuting: boolean): void {
    clearTimeout(tab.rest);
    if (!this.#tabs.has(tab.id)) return;
    if (isExecuting) {
      tab.isDrawn = true;
      this.#place(tab);
      return;
    }
    tab.rest = setTimeout(() => {
      tab.isDrawn = false;
      this.#place(tab);
    }, DRAWN_AFTER_ACTION_MS).unref();
  }

  /** The window, which is kept from the first tab on until it closes. */
  #hold(): ShellWindow {
    const window = this.#options.window();
    if (!window || window.destroyed) throw new Error("Browser window is unavailable.");
    if (window === this.#window) return window;
    this.#window = window;
    // A new document has to report its panel again.
    const forget = () => this.setVisible(false);
    this.#letGo = [
      window.on("resize", () => this.#current && this.#place(this.#current)),
      window.page.on("navigationStart", ({ mainFrame, sameDocument }) => {
        if (mainFrame && !sameDocument) forget();
      }),
      window.page.on("rendererGone", forget),
      window.on("closed", () => {
        this.#options.windowClosed();
        this.closeAll();
        for (const remove of this.#letGo.splice(0)) remove();
        this.#window = undefined;
        this.#bounds = null;
        this.#isVisible = false;
      }),
    ];
    return window;
  }

  #show(tab: BrowserTab | undefined): void {
    if (tab) {
      this.select(tab);
      return;
    }
    const previous = this.#current;
    this.#current = undefined;
    if (previous && this.#tabs.has(previous.id)) this.#place(previous);
    this.#options.showState({ ...EMPTY_BROWSER_STATE });
    this.#options.changed();
  }

  #stateChanged(tab: BrowserTab): void {
    if (!this.#tabs.has(tab.id)) return;
    if (tab === this.#current) {
      const { state } = tab.navigation;
      const isGone = !state.ready || state.error !== null;
      // Told before the page is hidden, which gives the keyboard back to the workbench.
      this.#options.showState({ ...state, ...(isGone && tab.view.page.focused && { hadKeyboard: true }) });
    }
    this.#place(tab);
    this.#options.changed();
  }

  /** The visible part of the panel's place in the window, if there is any. */
  #panel(): BrowserBounds | null {
    if (!this.#bounds || !this.#window) return null;
    const room = this.#window.contentSize;
    const x = Math.min(this.#bounds.x, Math.trunc(room.width));
    const y = Math.min(this.#bounds.y, Math.trunc(room.height));
    const width = Math.min(this.#bounds.width, Math.trunc(room.width) - x);
    const height = Math.min(this.#bounds.height, Math.trunc(room.height) - y);
    return width > 0 && height > 0 ? { x, y, width, height } : null;
  }

  #place(tab: BrowserTab): void {
    if (tab.view.page.destroyed) return;
    const panel = tab === this.#current && this.#isVisible ? this.#panel() : null;
    const bounds = panel ?? (tab.sessionId === null ? tab.bounds : unseenBounds(tab.bounds));
    const sight = this.isShown(tab) ? "shown" : tab.isDrawn ? "painted" : "hidden";
    if (bounds && !isSame(bounds, tab.bounds)) tab.view.setBounds(bounds);
    if (sight !== tab.sight) tab.view.setState(sight);
    tab.bounds = bounds;
    tab.sight = sight;
    this.#options.placed(tab);
  }
}

function unseenBounds(last: BrowserBounds | null): BrowserBounds {
  const { width, height } = last ?? UNSEEN_SIZE;
  const within = (side: keyof Size, size: number) => Math.min(Math.max(size, SMALLEST[side]), LARGEST[side]);
  return { x: 0, y: 0, width: within("width", width), height: within("height", height) };
}

const isSame = (one: BrowserBounds, other: BrowserBounds | null) =>
  one.x === other?.x && one.y === other.y && one.width === other.width && one.height === other.height;
