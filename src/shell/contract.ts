/**
 * The interface between the shell layer and the application. Methods that need no answer return at once and are
 * carried out in order. State such as `bounds` is the layer's last known copy. Every `on…` returns a function that
 * removes the listener. On a destroyed object, properties keep their last value and commands do nothing, except
 * `Page.send`, which throws.
 */
export type Remove = () => void;

export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface Size {
  width: number;
  height: number;
}

export interface Point {
  x: number;
  y: number;
}

export interface Shell {
  readonly version: string;
  readonly packaged: boolean;
  readonly folders: ShellFolders;
  /**
   * "page": the page draws the title bar of a main window. "inset": the system puts its buttons into the corner of
   * the page.
   */
  readonly titleBar: "page" | "inset";
  /** Whether the window's buttons are at the left, over the page's title bar. Known once the shell has started. */
  readonly leftButtons: boolean;
  /** The character on the key left of "1", which is not "`" on every keyboard. Known once the shell has started. */
  readonly keyBesideOne: string;
  /** Once this settles, windows can be opened, and `home`, the screens and the system's colours are known. */
  readonly started: Promise<void>;
  /** Address of the workbench document `index.html`, without query and fragment. */
  readonly home: string;
  readonly channels: Channels;
  readonly menus: Menus;
  readonly dialogs: Dialogs;
  readonly system: SystemServices;
  readonly notifications: Notifications;
  readonly theme: Theme;
  /** Returns at once; the page loads as soon as the window exists. */
  openWindow(options: WindowOptions): ShellWindow;
  /** All windows that aren't destroyed. */
  windows(): ShellWindow[];
  /** The window of a page; undefined for pages in tabs. */
  windowOf(page: object): ShellWindow | undefined;
  /** "persist:<name>" is stored on disk, any other name only in memory. */
  partition(name: string): Partition;
  /** The work areas of all screens, the primary one first. */
  workAreas(): Rect[];
  createTray(options: TrayOptions): Tray;
  /** Whether the desktop shows tray icons now. Where it doesn't, a hidden window can't be reached through one. */
  hasTrayIcon(): boolean;
  /** Does nothing on Windows, which can't show a number: flash the window there. */
  setBadge(count: number): void;
  onPower(listener: (event: "suspend" | "resume") => void): Remove;
  onAllWindowsClosed(listener: () => void): Remove;
  /** Tells when any window of the application gets the focus. */
  onFocus(listener: (window: ShellWindow) => void): Remove;
  /**
   * `shows` is called when the application is started again. It returns true if this process has shown a window
   * instead.
   */
  onSecondStart(shows: () => boolean): void;
  /** A listener calls `hold` to keep the application running, and must then end it with `exit`. */
  onQuitRequest(listener: (hold: () => void) => void): Remove;
  /** Asks each window's `mayClose`. */
  mayQuit(): Promise<boolean>;
  /** Ends the application unless a listener holds it. SIGINT, SIGTERM and SIGHUP do the same. */
  quit(): void;
  /**
   * Closes the browser for good and leaves its profile to the next process of the application, while this one still
   * has work to do.
   */
  endBrowser(): Promise<void>;
  /** Closes the browser and ends the process without asking the listeners. No code runs after it. */
  exit(code: number): Promise<never>;
}

export interface ShellFolders {
  userData: string;
  resources: string;
  program: string;
}

export interface WindowOptions {
  url: string;
  /** The text of the page bridge script, which can use `port`, a `BridgePort`. */
  bridge: string;
  bounds: { x?: number; y?: number; width: number; height: number };
  minWidth?: number;
  minHeight?: number;
  /** The page's title bar. The part right of `left` moves the window. In CSS pixels of the page. */
  strip?: { left: number; height: number };
  /** A panel is a plain surface without window buttons. */
  kind?: "main" | "panel";
  visible?: boolean;
}

export interface WindowEvents {
  /** Sent before the window closes, when `bounds` has its final value. */
  close: undefined;
  closed: undefined;
  focus: undefined;
  blur: undefined;
  show: undefined;
  hide: undefined;
  resize: undefined;
  fullScreen: undefined;
}

export interface ShellWindow {
  readonly page: Page;
  readonly destroyed: boolean;
  readonly focused: boolean;
  readonly visible: boolean;
  readonly minimized: boolean;
  readonly fullScreen: boolean;
  readonly bounds: Rect;
  readonly contentSize: Size;
  setBounds(bounds: Partial<Rect>): void;
  /** With `focus` false the window doesn't take the keyboard. */
  show(focus?: boolean): void;
  hide(): void;
  minimize(): void;
  restore(): void;
  focus(): void;
  enterFullScreen(): void;
  leaveFullScreen(): void;
  flash(): void;
  /** Asks the person, if text in tabs may be lost. False when they stay, or are being asked already. */
  mayClose(): Promise<boolean>;
  close(): void;
  /** Adds a tab above the page, hidden at first. */
  addTab(partition: Partition): TabView;
  on(event: keyof WindowEvents, listener: () => void): Remove;
}

export type EditAction =
  "undo" | "redo" | "cut" | "copy" | "paste" | "pasteAndMatchStyle" | "delete" | "selectAll";

/** Stays the same object when the page is reloaded. */
export interface Page {
  readonly id: number;
  readonly destroyed: boolean;
  readonly url: string;
  readonly title: string;
  readonly focused: boolean;
  /** Rejects with the engine's message ("net::ERR_ABORTED", …). */
  load(url: string): Promise<void>;
  reload(): void;
  stop(): void;
  focus(): void;
  /** Sends a message from the host to the page, without an answer. */
  send(channel: string, value?: unknown): void;
  /**
   * Sends bytes separately, since large ones would delay the messages. Returns the number with which the page fetches
   * them.
   */
  sendBytes(bytes: Uint8Array): Promise<number>;
  edit(action: EditAction): void;
  /** Reads the selected text aloud instead of an earlier one; with false it only stops. */
  speak(isWanted: boolean): void;
  zoom(step: "in" | "out" | "reset"): void;
  /** From now on the page can't load anything that the rules refuse. */
  guard(rules: NavigationRules): void;
  on<E extends keyof PageEvents>(event: E, listener: (event: PageEvents[E]) => void): Remove;
}

export interface NavigationRequest {
  url: string;
  mainFrame: boolean;
  redirect: boolean;
}

/** Both are called before anything is fetched, also for redirects. */
export interface NavigationRules {
  allow(request: NavigationRequest): boolean;
  /** Reports the address of a new window, which is never opened. */
  newWindow(url: string): void;
}

export interface PageEvents {
  destroyed: undefined;
  /**
   * After "crashed" the page stays empty until it is loaded again; after any other reason it comes back by itself.
   */
  rendererGone: { reason: string };
  unresponsive: undefined;
  responsive: undefined;
  navigationStart: { url: string; mainFrame: boolean; sameDocument: boolean };
  committed: { url: string; mainFrame: boolean; sameDocument: boolean };
  /** True when a load begins, false when it ends. */
  loading: boolean;
  /** `code` is −3 for an aborted load, else −2. */
  loadFailed: { code: number; description: string; url: string; mainFrame: boolean };
  title: string;
  /** The page had unsaved text and was not left. */
  kept: undefined;
}

export interface TabView {
  readonly page: Page;
  readonly history: { canGoBack: boolean; canGoForward: boolean };
  /** In CSS pixels of the window's page. */
  setBounds(bounds: Rect): void;
  /** A "painted" tab is invisible but still drawn, for screenshots and while an action runs. */
  setState(state: "shown" | "painted" | "hidden"): void;
  go(direction: "back" | "forward"): void;
  close(): void;
  /** `scale` reduces the picture's size; `quality` is that of the JPEG, 0 to 100. */
  capture(options: { scale: number; quality: number }): Promise<TabPicture>;
  /**
   * Key presses for which the rule returns true don't reach the page but are passed to `pressed`. The rule's source
   * text runs in the tab, so it may use only its argument.
   */
  forwardKeys(rule: (press: KeyPress) => boolean, pressed: (press: KeyPress) => void): void;
  debugger(): TabDebugger;
}

export interface TabPicture {
  /** Encoded in base64. */
  jpeg: string;
  width: number;
  height: number;
}

export interface KeyPress {
  key: string;
  code: string;
  ctrlKey: boolean;
  metaKey: boolean;
  shiftKey: boolean;
  altKey: boolean;
  repeat: boolean;
  composing: boolean;
}

export type ProtocolValue = Record<string, unknown>;

/** A separate protocol session, which others on the same tab don't disturb. */
export interface TabDebugger {
  readonly attached: boolean;
  attach(): Promise<void>;
  detach(): void;
  send(method: string, params?: object, sessionId?: string): Promise<ProtocolValue>;
  onMessage(listener: (method: string, params: ProtocolValue, sessionId?: string) => void): Remove;
  onDetach(listener: () => void): Remove;
}

export interface Cookie {
  url: string;
  name: string;
  value: string;
  domain?: string;
  path: string;
  secure: boolean;
  httpOnly: boolean;
  sameSite: "no_restriction" | "lax" | "strict" | "unspecified";
  /** Seconds since 1970; without it the cookie lasts until the browser ends. */
  expirationDate?: number;
}

/** The cookies and storage that tabs share. Permissions and downloads are always refused. */
export interface Partition {
  readonly name: string;
  setCookie(cookie: Cookie): Promise<void>;
  /** Writes the cookies to disk. */
  flush(): Promise<void>;
  clear(): Promise<void>;
}

export interface Sender {
  page: Page;
  mainFrame: boolean;
}

/** The host's side of the channels that pages reach through `BridgePort`. */
export interface Channels {
  /** Answers requests; if `answer` rejects, the page gets the error's message. */
  handle(channel: string, answer: (from: Sender, value: unknown) => unknown): Remove;
  /** Receives messages that get no answer. */
  listen(channel: string, listener: (from: Sender, value: unknown) => void): Remove;
  /** Answers synchronous requests. The page is blocked meanwhile, so `answer` must not wait. */
  answer(channel: string, answer: (from: Sender) => unknown): Remove;
}

/** The object that the page bridge script gets as `port`. */
export interface BridgePort {
  request(channel: string, value?: unknown): Promise<unknown>;
  send(channel: string, value?: unknown): void;
  ask(channel: string): unknown;
  listen(channel: string, listener: (value: unknown) => void): Remove;
  /** The path of a file that the user has picked or dropped; "" if it has none. */
  filePath(file: unknown): Promise<string>;
  /** The bytes from `sendBytes`; they can be fetched only once. */
  takeBytes(id: number): ArrayBuffer | undefined;
}

export interface MenuSeparator {
  kind: "separator";
}

export interface Submenu {
  kind: "submenu";
  id?: string;
  label: string;
  items: MenuItem[];
}

export interface MenuAction {
  kind?: "item";
  id: string;
  label: string;
  enabled?: boolean;
  /** Address of a picture, "data:…". */
  icon?: string;
  /** The shortcut shown beside the label, such as "CmdOrCtrl+Shift+K". */
  keys?: string;
  /** Whether pressing `keys` runs the item; only for items of the application menu. */
  claimsKeys?: boolean;
  run?: () => void;
}

export type MenuItem = MenuSeparator | Submenu | MenuAction;

/** The names of a menu bar in the page. From an open menu the pointer or an arrow key leads to the others. */
export interface MenuBar {
  names: { left: number; right: number }[];
  /** The name whose menu is open. */
  current: number;
  /** Called after the open menu has closed, to open this one. */
  go(name: number): void;
}

export interface Menus {
  /**
   * Sets the application menu, whose `claimsKeys` shortcuts work in every window. Standard actions are items whose
   * `run` calls Page and ShellWindow.
   */
  setApplicationMenu(menus: MenuItem[]): void;
  /**
   * Shows a menu at a position in CSS pixels of the window's page. Runs the picked item and returns its id, or null.
   */
  popup(window: ShellWindow, items: MenuItem[], at: Point, bar?: MenuBar): Promise<string | null>;
  spellChecker: SpellChecker;
}

export interface SpellChecker {
  dictionaries(): string[];
  /** Sets the language, or switches the spell-checker off with null. A change takes effect at the next start. */
  use(language: string | null): void;
}

export interface TrayImage {
  /** The side length in points; the bitmap's side has `size` × `scale` pixels. */
  size: number;
  scale: number;
  /** One byte for each pixel, row by row. */
  alpha: Uint8Array;
  /** Whether the system may tint the icon. */
  template: boolean;
}

export interface TrayOptions {
  icon: TrayImage;
  tooltip: string;
  menu: MenuItem[];
  /** `at` is all zero when the system doesn't tell the icon's position. */
  clicked(at: Rect): void;
  /** The system showed the icon before, but can't show it any more. */
  lost?(): void;
}

export interface Tray {
  /** Only values that differ from the present ones are sent to the desktop. */
  set(change: Partial<Pick<TrayOptions, "icon" | "tooltip" | "menu">>): void;
  dispose(): void;
}

export interface Notification {
  title: string;
  subtitle?: string;
  body: string;
  sound?: boolean;
}

export interface Notifications {
  supported(): Promise<boolean>;
  show(notification: Notification, clicked: () => void): void;
}

export interface Theme {
  source: "system" | "light" | "dark";
  readonly dark: boolean;
  onChange(listener: (dark: boolean) => void): Remove;
}

export interface Dialogs {
  /** Returns undefined when the user cancels. */
  openFolder(options: { title: string; message?: string; button?: string }): Promise<string | undefined>;
  saveFile(options: {
    title: string;
    name: string;
    extension?: string;
    over?: ShellWindow;
  }): Promise<string | undefined>;
  message(options: { title: string; text: string; over?: ShellWindow }): Promise<void>;
}

export interface SystemServices {
  openAddress(url: string): Promise<boolean>;
  /** Returns "" or the system's error message. */
  openPath(path: string): Promise<string>;
  trash(path: string): Promise<void>;
  copyImage(png: Uint8Array): Promise<boolean>;
  /** Address of a picture, "data:…". */
  fileIcon(path: string): Promise<string | null>;
  defaultBrowser(): Promise<{ name: string; icon: string | null }>;
}
