/*
 * Builds an in-memory shell whose state lives in the closures of one `createFakeShell` call, so
 * two shells share nothing. Calls from the application go into `calls` or into state that the test
 * can read. In the other direction the test uses methods such as `happen`, `press` and `pick`,
 * which first change the state and then tell the listeners. The window commands that cause events
 * go through the same `happen`, so listeners can't tell a command from a simulated user. Windows
 * and tabs each own a page, and closing a window closes its tabs and ends its page.
 */
import type {
  Dialogs,
  KeyPress,
  MenuItem,
  NavigationRequest,
  NavigationRules,
  Notification,
  Page,
  PageEvents,
  Partition,
  Point,
  Rect,
  Sender,
  Shell,
  ShellWindow,
  Size,
  SystemServices,
  TabView,
  TrayImage,
  TrayOptions,
  WindowEvents,
  WindowOptions,
} from "./contract.ts";
import { Listeners } from "./listeners.ts";

/** A command from the application, such as { to: "window 1", name: "setBounds", values: [{ x: 5 }] }. */
interface ShellCall {
  to: string;
  name: string;
  values: unknown[];
}

/** The test's view of a page: what was sent to it, and methods that simulate its user, its script and its engine. */
export interface FakePage extends Page {
  /** Everything sent with `send`, the oldest first. */
  readonly sent: { channel: string; value: unknown }[];
  /**
   * The rules from the latest `guard`. Until there are some, `navigate` allows every address.
   */
  readonly rules: NavigationRules | undefined;
  /** Sends an event to the page's listeners; "destroyed", "committed" and "title" also change the page's state. */
  happen<E extends keyof PageEvents>(event: E, value: PageEvents[E]): void;
  /** These act as the page's side of the channels. Rejects when the channel has no handler. */
  request(channel: string, value?: unknown, mainFrame?: boolean): Promise<unknown>;
  post(channel: string, value?: unknown, mainFrame?: boolean): void;
  /**
   * Gives undefined when the channel has no answer, whereas `request` rejects without a handler.
   */
  ask(channel: string): unknown;
  /** Simulates a navigation; returns whether the rules allow it. */
  navigate(request: Partial<NavigationRequest> & { url: string }): boolean;
}

export interface FakeTab extends TabView {
  readonly page: FakePage;
  readonly partition: Partition;
  /**
   * Undefined until the first `setBounds`; a capture then reports a size of 0 by 0.
   */
  readonly bounds: Rect | undefined;
  readonly state: "shown" | "painted" | "hidden";
  history: { canGoBack: boolean; canGoForward: boolean };
  /** Simulates a key press in the tab; returns whether it was withheld from the page. */
  press(press: Partial<KeyPress> & { key: string }): boolean;
}

interface FakeWindow extends ShellWindow {
  readonly page: FakePage;
  readonly options: WindowOptions;
  readonly tabs: FakeTab[];
  /** Simulates a window event and changes the matching state; "closed" destroys the window. */
  happen(
    event: keyof WindowEvents,
    change?: { bounds?: Rect; fullScreen?: boolean; minimized?: boolean },
  ): void;
}

interface FakePopup {
  window: ShellWindow;
  items: MenuItem[];
  at: Point;
  /** Picks the item with this id, or closes the menu with null. */
  pick(id: string | null): void;
}

/**
 * The icon, tooltip and menu begin as those of the options and follow later changes. A disposed
 * tray stays in the list of trays, with `disposed` set.
 */
interface FakeTray {
  options: TrayOptions;
  icon: TrayImage;
  tooltip: string;
  menu: MenuItem[];
  disposed: boolean;
}

interface FakeShellOptions {
  version?: string;
  packaged?: boolean;
  folders?: Partial<Shell["folders"]>;
  workAreas?: Rect[];
  dark?: boolean;
  dictionaries?: string[];
  notifications?: boolean;
  /** Replaces answers of the dialogs and the system, which are "cancelled" and success by default. */
  dialogs?: Partial<Dialogs>;
  system?: Partial<SystemServices>;
}

export interface FakeShell extends Shell {
  /**
   * The oldest first. Some calls leave no entry and only change state, such as a tab's `setBounds`
   * and `setState` or the shell's `setBadge`, so a test reads the result there.
   */
  readonly calls: ShellCall[];
  windows(): FakeWindow[];
  openWindow(options: WindowOptions): FakeWindow;
  readonly applicationMenu: MenuItem[];
  /** The open menus. */
  readonly popups: FakePopup[];
  readonly trays: FakeTray[];
  readonly shown: { notification: Notification; click(): void }[];
  readonly badge: number;
  /**
   * Undefined until the application chooses a language, so a test can tell "never set" from a null
   * that was passed on purpose.
   */
  readonly spelling: string | null | undefined;
  /** Set by `exit`, whose promise never settles. */
  readonly exitCode: number | undefined;
  setDark(dark: boolean): void;
  power(event: "suspend" | "resume"): void;
  /** Like `quit`, but returns whether a listener holds the application. */
  requestQuit(): boolean;
}

/**
 * The value of "quit" is a function: a listener calls it to hold the application.
 */
interface ShellEvents {
  power: "suspend" | "resume";
  allClosed: undefined;
  focus: ShellWindow;
  quit: () => void;
  dark: boolean;
}

type Handler = (from: Sender, value: unknown) => unknown;

/** A shell without a browser, for tests. It records all commands and lets the test simulate the rest. */
export function createFakeShell(options: FakeShellOptions = {}): FakeShell {
  const calls: ShellCall[] = [];
  const events = new Listeners<ShellEvents>();
  const record = (to: string, name: string, ...values: unknown[]) => void calls.push({ to, name, values });
  const handlers = new Map<string, Handler>();
  const answers = new Map<string, (from: Sender) => unknown>();
  // Posts go through listeners, while `handlers` and `answers` are maps with one function for each
  // channel, because those two give a result back.
  const posts = new Listeners<Record<string, { from: Sender; value: unknown }>>();
  const windows: FakeWindow[] = [];
  const partitions = new Map<string, Partition>();
  const popups: FakePopup[] = [];
  const trays: FakeTray[] = [];
  const shown: FakeShell["shown"] = [];
  // Pages of windows and of tabs share this counter, and a window or tab is named after its page.
  // In a new shell the first window is "window 1" with "page 1", and a tab added next is "tab 2"
  // with "page 2".
  let ids = 0;
  let applicationMenu: MenuItem[] = [];
  let badge = 0;
  let spelling: string | null | undefined;
  let exitCode: number | undefined;
  let source: "system" | "light" | "dark" = "system";
  let systemDark = options.dark ?? false;

  const isDark = () => (source === "system" ? systemDark : source === "dark");
  // Compares the theme in effect, not the setting. If the source is "dark" and the system turns
  // dark, the result is true before and after, so nobody is told.
  const changeTheme = (change: () => void) => {
    const before = isDark();
    change();
    if (isDark() !== before) events.tell("dark", isDark());
  };
  // `held` is read as soon as the listeners have been told, so a listener must call its function
  // during the event. A later call doesn't change the result.
  const requestQuit = () => {
    let held = false;
    events.tell("quit", () => {
      held = true;
    });
    return held;
  };

  function createPage(url: string): FakePage {
    const listeners = new Listeners<PageEvents>();
    const id = ++ids;
    const name = `page ${id}`;
    const state = { destroyed: false, url, title: "", focused: false };
    const sent: FakePage["sent"] = [];
    let rules: NavigationRules | undefined;
    // Commands to a destroyed page are dropped without an entry or an error; only `send` throws
    // then.
    const command =
      (action: string) =>
      (...values: unknown[]) => {
        if (!state.destroyed) record(name, action, ...values);
      };
    const page: FakePage = {
      id,
      sent,
      get rules() {
        return rules;
      },
      get destroyed() {
        return state.destroyed;
      },
      get url() {
        return state.url;
      },
      get title() {
        return state.title;
      },
      get focused() {
        return state.focused;
      },
      // The address changes before the call returns, but no "committed" event follows. A test that
      // needs the event sends it with `happen`.
      async load(address) {
        command("load")(address);
        state.url = address;
      },
      reload: command("reload"),
      stop: command("stop"),
      focus: command("focus"),
      edit: command("edit"),
      speak: command("speak"),
      zoom: command("zoom"),
      guard(next) {
        rules = next;
      },
      send(channel, value) {
        if (state.destroyed) throw new Error("The page is gone.");
        sent.push({ channel, value });
      },
      // Reports the full length as the result and doesn't add the bytes to `sent`.
      async sendBytes(bytes) {
        return bytes.length;
      },
      on: (event, listener) => listeners.on(event, listener),
      // The state changes before the listeners are told, so a listener that reads the page finds
      // the new title or address.
      happen(event, value) {
        if (event === "destroyed") state.destroyed = true;
        if (event === "title") state.title = value as string;
        if (event === "committed") state.url = (value as PageEvents["committed"]).url;
        listeners.tell(event, value);
      },
      // Being async, it turns a missing handler, and also an error that a handler throws, into a
      // rejection.
      async request(channel, value, mainFrame = true) {
        const handler = handlers.get(channel);
        if (!handler) throw new Error(`Nothing handles "${channel}".`);
        return handler({ page, mainFrame }, value);
      },
      post: (channel, value, mainFrame = true) => posts.tell(channel, { from: { page, mainFrame }, value }),
      ask: (channel) => answers.get(channel)?.({ page, mainFrame: true }),
      // A request with only an address counts as one of the main frame without a redirect.
      navigate: ({ url: address, mainFrame = true, redirect = false }) =>
        rules?.allow({ url: address, mainFrame, redirect }) ?? true,
    };
    return page;
  }

  // `tabs` is the window's own array. The caller adds the tab to it, and the tab takes itself out
  // when it closes.
  function createTab(partition: Partition, tabs: FakeTab[]): FakeTab {
    const page = createPage("about:blank");
    const name = `tab ${page.id}`;
    let bounds: Rect | undefined;
    let state: FakeTab["state"] = "hidden";
    let rule: ((press: KeyPress) => boolean) | undefined;
    let pressed: ((press: KeyPress) => void) | undefined;
    const tab: FakeTab = {
      page,
      partition,
      history: { canGoBack: false, canGoForward: false },
      get bounds() {
        return bounds;
      },
      get state() {
        return state;
      },
      setBounds(next) {
        bounds = next;
      },
      setState(next) {
        state = next;
      },
      go: (direction) => record(name, "go", direction),
      close() {
        const place = tabs.indexOf(tab);
        // A second `close` finds no place and ends here, so "destroyed" isn't told again. The tab
        // leaves the array first, so listeners of that event no longer find it in the window.
        if (place < 0) return;
        tabs.splice(place, 1);
        page.happen("destroyed", undefined);
      },
      async capture(wanted) {
        record(name, "capture", wanted);
        return { jpeg: "", width: bounds?.width ?? 0, height: bounds?.height ?? 0 };
      },
      // Holds one rule and one listener; another call replaces both.
      forwardKeys(nextRule, nextPressed) {
        rule = nextRule;
        pressed = nextPressed;
      },
      // The given fields override the defaults, so { key: "k", ctrlKey: true } is Ctrl+K without
      // other modifiers.
      press(given) {
        const press: KeyPress = {
          code: "",
          ctrlKey: false,
          metaKey: false,
          shiftKey: false,
          altKey: false,
          repeat: false,
          composing: false,
          ...given,
        };
        // The rule decides, and only a withheld press reaches the application. Without a rule the
        // page keeps every key.
        const withheld = rule?.(press) ?? false;
        if (withheld) pressed?.(press);
        return withheld;
      },
      // Each call makes a separate debugger with its own `attached` and its own listeners, so
      // detaching one leaves another attached.
      debugger() {
        const messages = new Listeners<{ detach: undefined }>();
        let attached = false;
        return {
          get attached() {
            return attached;
          },
          async attach() {
            attached = true;
          },
          detach() {
            // Only an attached debugger tells "detach", so calling this twice tells it once.
            if (!attached) return;
            attached = false;
            messages.tell("detach", undefined);
          },
          // Records the command under the tab's name and answers with an empty object, whether or
          // not the debugger is attached.
          async send(method, params, sessionId) {
            record(name, method, params, sessionId);
            return {};
          },
          // The listener is never called, and the returned function has nothing to remove.
          onMessage: () => () => {},
          onDetach: (listener) => messages.on("detach", listener),
        };
      },
    };
    return tab;
  }

  function openWindow(wanted: WindowOptions): FakeWindow {
    const page = createPage(wanted.url);
    const name = `window ${page.id}`;
    const listeners = new Listeners<WindowEvents>();
    const tabs: FakeTab[] = [];
    const { x = 0, y = 0, width, height } = wanted.bounds;
    const state = {
      destroyed: false,
      visible: wanted.visible ?? true,
      minimized: false,
      fullScreen: false,
      bounds: { x, y, width, height },
    };
    const focused = { window: false };
    // A destroyed window ignores commands. The entry is made before `run`, so commands that
    // listeners give in response come after it in `calls`.
    const command = (action: string, run: () => void) => {
      if (state.destroyed) return;
      record(name, action);
      run();
    };
    const window: FakeWindow = {
      page,
      options: wanted,
      tabs,
      get destroyed() {
        return state.destroyed;
      },
      get focused() {
        return focused.window;
      },
      get visible() {
        return state.visible;
      },
      get minimized() {
        return state.minimized;
      },
      get fullScreen() {
        return state.fullScreen;
      },
      get bounds() {
        return state.bounds;
      },
      // The same as the bounds, since this window has no frame or title bar that takes up room.
      get contentSize(): Size {
        return { width: state.bounds.width, height: state.bounds.height };
      },
      setBounds(change) {
        if (state.destroyed) return;
        record(name, "setBounds", change);
        // Fields that aren't given keep their values: { x: 5 } on a window of 800 by 600 at 0, 0
        // gives x 5, y 0 and the old size. The entry in `calls` has only the { x: 5 }.
        window.happen("resize", { bounds: { ...state.bounds, ...change } });
      },
      show: (focus = true) =>
        command(focus ? "show" : "show without focus", () => {
          // A window that is visible already tells no second "show", but "focus" is told at each
          // call that asks for it.
          if (!state.visible) window.happen("show");
          if (focus) window.happen("focus");
        }),
      hide: () =>
        command("hide", () => {
          if (state.visible) window.happen("hide");
        }),
      minimize: () =>
        command("minimize", () => {
          // Changes the flag without an event, and `visible` stays as it is.
          state.minimized = true;
        }),
      restore: () =>
        command("restore", () => {
          state.minimized = false;
        }),
      focus: () => command("focus", () => window.happen("focus")),
      enterFullScreen: () =>
        command("enterFullScreen", () => window.happen("fullScreen", { fullScreen: true })),
      leaveFullScreen: () =>
        command("leaveFullScreen", () => window.happen("fullScreen", { fullScreen: false })),
      flash: () => command("flash", () => {}),
      mayClose: async () => true,
      // Tells "close" and then destroys the window at once; `mayClose` isn't asked, and a listener
      // can't prevent it.
      close: () =>
        command("close", () => {
          window.happen("close");
          window.happen("closed");
        }),
      addTab(partition) {
        const tab = createTab(partition, tabs);
        tabs.push(tab);
        return tab;
      },
      on: (event, listener) => listeners.on(event, listener),
      happen(event, change) {
        // Written before anything is told, so a "resize" listener reads the new bounds from the
        // window.
        Object.assign(state, change);
        if (event === "show" || event === "hide") state.visible = event === "show";
        // Other windows keep their own flag. A test that moves the focus between windows also
        // sends "blur" to the one that loses it.
        if (event === "focus") focused.window = true;
        if (event === "blur" || event === "hide") focused.window = false;
        if (event !== "closed") {
          listeners.tell(event, undefined);
          if (event === "focus") events.tell("focus", window);
          return;
        }
        // The window is marked and leaves the list before its tabs, its page and its listeners
        // hear of the end, in this order. "allClosed" comes last, and only if no other window is
        // left.
        state.destroyed = true;
        focused.window = false;
        windows.splice(windows.indexOf(window), 1);
        // Each `close` removes its tab from `tabs`, so this walks over a copy. With two tabs in
        // the array itself, the second would move to place 0 while the loop went on to place 1,
        // and it would stay open.
        for (const tab of [...tabs]) tab.close();
        page.happen("destroyed", undefined);
        listeners.tell("closed", undefined);
        if (windows.length === 0) events.tell("allClosed", undefined);
      },
    };
    windows.push(window);
    return window;
  }

  // A channel takes one function at a time. The returned function frees the channel, after which
  // it can be handled again.
  const keep = <Value>(table: Map<string, Value>, channel: string, value: Value) => {
    if (table.has(channel)) throw new Error(`"${channel}" is handled already.`);
    table.set(channel, value);
    return () => void table.delete(channel);
  };

  return {
    calls,
    version: options.version ?? "1.0.0",
    packaged: options.packaged ?? false,
    folders: { userData: "", resources: "", program: "", ...options.folders },
    titleBar: "page",
    leftButtons: false,
    keyBesideOne: "`",
    started: Promise.resolve(),
    home: "http://workbench.localhost/index.html",
    channels: {
      handle: (channel, answer) => keep(handlers, channel, answer),
      listen: (channel, listener) => posts.on(channel, ({ from, value }) => listener(from, value)),
      answer: (channel, answer) => keep(answers, channel, answer),
    },
    menus: {
      setApplicationMenu(menus) {
        applicationMenu = menus;
      },
      // The promise stays open until the test calls `pick`, as a menu waits for its user.
      popup: (window, items, at) =>
        new Promise((resolve) => {
          const popup: FakePopup = {
            window,
            items,
            at,
            pick(id) {
              // The menu leaves the list before the item runs, so the item's code no longer sees
              // it as open. The promise resolves after that, also for an id that no item has.
              popups.splice(popups.indexOf(popup), 1);
              if (id !== null) findItem(items, id)?.run?.();
              resolve(id);
            },
          };
          popups.push(popup);
        }),
      spellChecker: {
        dictionaries: () => options.dictionaries ?? ["en-US", "pt-BR"],
        use(language) {
          spelling = language;
        },
      },
    },
    dialogs: {
      // A dialog from the options replaces the whole method, recording included, so its calls
      // appear in `calls` only if it adds them itself. The same holds for `system`.
      async openFolder(wanted) {
        record("dialogs", "openFolder", wanted);
        return undefined;
      },
      async saveFile(wanted) {
        record("dialogs", "saveFile", wanted);
        return undefined;
      },
      async message(wanted) {
        record("dialogs", "message", wanted);
      },
      ...options.dialogs,
    },
    system: {
      async openAddress(url) {
        record("system", "openAddress", url);
        return true;
      },
      async openPath(path) {
        record("system", "openPath", path);
        return "";
      },
      async trash(path) {
        record("system", "trash", path);
      },
      async copyImage(png) {
        record("system", "copyImage", png);
        return true;
      },
      fileIcon: async () => null,
      defaultBrowser: async () => ({ name: "Browser", icon: null }),
      ...options.system,
    },
    notifications: {
      supported: async () => options.notifications ?? true,
      show: (notification, click) => void shown.push({ notification, click }),
    },
    theme: {
      get source() {
        return source;
      },
      set source(next) {
        changeTheme(() => {
          source = next;
        });
      },
      get dark() {
        return isDark();
      },
      onChange: (listener) => events.on("dark", listener),
    },
    openWindow,
    // A copy, so a list that a test has taken doesn't change when windows open or close.
    windows: () => [...windows],
    // Finds a window by its own page only. The page of a tab gives undefined, and so does the page
    // of a closed window.
    windowOf: (page) => windows.find((window) => window.page === page),
    partition(name) {
      const known = partitions.get(name);
      // The same name gives the same object, so partitions can be compared by identity.
      if (known) return known;
      // Entries carry the partition's name: `flush` on the partition "work" adds { to: "work",
      // name: "flush", values: [] }.
      const command = async (action: string, ...values: unknown[]) => record(name, action, ...values);
      const partition: Partition = {
        name,
        setCookie: (cookie) => command("setCookie", cookie),
        flush: () => command("flush"),
        clear: () => command("clear"),
      };
      partitions.set(name, partition);
      return partition;
    },
    workAreas: () => options.workAreas ?? [{ x: 0, y: 0, width: 1920, height: 1040 }],
    createTray(wanted) {
      // `options` keeps the object that the application passed, while `set` changes only the
      // copied fields beside it.
      const tray: FakeTray = { options: wanted, ...wanted, disposed: false };
      trays.push(tray);
      return {
        set: (change) => void Object.assign(tray, change),
        dispose() {
          tray.disposed = true;
        },
      };
    },
    // Disposed trays remain in the list, so its length wouldn't tell.
    hasTrayIcon: () => trays.some(({ disposed }) => !disposed),
    setBadge(count) {
      badge = count;
    },
    onPower: (listener) => events.on("power", listener),
    onAllWindowsClosed: (listener) => events.on("allClosed", listener),
    onFocus: (listener) => events.on("focus", listener),
    onSecondStart: () => {},
    onQuitRequest: (listener) => events.on("quit", listener),
    mayQuit: async () => true,
    // Asks the listeners but ignores whether one holds the application. Windows stay open and
    // `exitCode` stays unset; `requestQuit` gives the answer.
    quit() {
      record("shell", "quit");
      requestQuit();
    },
    async endBrowser() {
      record("shell", "endBrowser");
    },
    exit(code) {
      // The first code stays: 1 followed by 0 leaves 1.
      exitCode ??= code;
      return new Promise(() => {});
    },
    get applicationMenu() {
      return applicationMenu;
    },
    popups,
    trays,
    shown,
    get badge() {
      return badge;
    },
    get spelling() {
      return spelling;
    },
    get exitCode() {
      return exitCode;
    },
    // While the source is "light" or "dark" this is only remembered. It takes effect, with an
    // event if the theme differs, once the source is "system" again.
    setDark: (dark) =>
      changeTheme(() => {
        systemDark = dark;
      }),
    power: (event) => events.tell("power", event),
    requestQuit,
  };
}

/**
 * Searches depth first, in the order of the menu. A submenu is only entered and never a result
 * itself, and an unknown id gives undefined.
 */
function findItem(items: MenuItem[], id: string): { run?: () => void } | undefined {
  for (const item of items) {
    if (item.kind === "separator") continue;
    const found = item.kind === "submenu" ? findItem(item.items, id) : item.id === id ? item : undefined;
    if (found) return found;
  }
  return undefined;
}
