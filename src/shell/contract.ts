/**
 * What the shell layer offers to the application. Methods that need no answer return at once and are carried
 * out in order; state such as `bounds` is the layer's last known copy. Every `on…` returns the function that
 * removes the listener. On a destroyed object reads give the last value and commands do nothing, except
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
  /** Who draws the upper edge of a main window: the page all of it, or the system buttons into the page's corner. */
  readonly titleBar: "page" | "inset";
  /** The desktop has the window's buttons at the left, over the page's title bar. Known once the shell has started. */
  readonly leftButtons: boolean;
  /** From then on windows can be opened, and `home`, the screens and the system's colours are known. */
  readonly started: Promise<void>;
  /** Address of the workbench document `index.html`, without query and fragment. */
  readonly home: string;
  readonly channels: Channels;
  readonly menus: Menus;
  readonly dialogs: Dialogs;
  readonly system: SystemServices;
  readonly notifications: Notifications;
  readonly theme: Theme;
  /** Answers at once; the page loads as soon as the window stands. */
  openWindow(options: WindowOptions): ShellWindow;
  /** Those not destroyed. */
  windows(): ShellWindow[];
  /** Tab pages belong to no window here. */
  windowOf(page: object): ShellWindow | undefined;
  /** "persist:<name>" is kept on disk, any other name lives in memory. */
  partition(name: string): Partition;
  /** The primary display's first. */
  workAreas(): Rect[];
  createTray(options: TrayOptions): Tray;
  /** Whether the desktop shows such an icon now: some have no place for any, and then nothing leads back to a window. */
  hasTrayIcon(): boolean;
  /** Nothing on Windows, which shows no number: flash the window there. */
  setBadge(count: number): void;
  onPower(listener: (event: "suspend" | "resume") => void): Remove;
  onAllWindowsClosed(listener: () => void): Remove;
  /** Any window of the application. */
  onFocus(listener: (window: ShellWindow) => void): Remove;
  /** The application is started once more. Answers true when this process has shown itself instead. */
  onSecondStart(shows: () => boolean): void;
  /** The listener calls `hold` to keep the application running; whoever holds ends it with `exit`. */
  onQuitRequest(listener: (hold: () => void) => void): Remove;
  /** Asks the listeners first; SIGINT, SIGTERM and SIGHUP do the same. */
  quit(): void;
  /** Closes the browser and ends the process, asks nobody. Nothing runs after it. */
  exit(code: number): Promise<never>;
}

export interface ShellFolders {
  userData: string;
  resources: string;
  program: string;
}

export interface WindowOptions {
  url: string;
  /** Text of the page bridge script, which finds `port`, a `BridgePort`. */
  bridge: string;
  bounds: { x?: number; y?: number; width: number; height: number };
  minWidth?: number;
  minHeight?: number;
  /** Where the page draws its title bar: what lies right of `left` moves the window. In CSS pixels of the page. */
  strip?: { left: number; height: number };
  /** A panel is a plain surface without window buttons. */
  kind?: "main" | "panel";
  visible?: boolean;
}

export interface WindowEvents {
  /** About to close: `bounds` are the last ones. */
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
  /** Without focus when `focus` is false. */
  show(focus?: boolean): void;
  hide(): void;
  minimize(): void;
  restore(): void;
  focus(): void;
  enterFullScreen(): void;
  leaveFullScreen(): void;
  flash(): void;
  close(): void;
  /** Hidden at first, above the page. */
  addTab(partition: Partition): TabView;
  on(event: keyof WindowEvents, listener: () => void): Remove;
}

export type EditAction =
  "undo" | "redo" | "cut" | "copy" | "paste" | "pasteAndMatchStyle" | "delete" | "selectAll";

/** The same object across reloads. */
export interface Page {
  readonly id: number;
  readonly destroyed: boolean;
  readonly url: string;
  readonly title: string;
  readonly focused: boolean;
  /** Rejects with the engine's text ("net::ERR_ABORTED", …). */
  load(url: string): Promise<void>;
  reload(): void;
  stop(): void;
  focus(): void;
  /** One-way, host to page. */
  send(channel: string, value?: unknown): void;
  /**
   * Hands over bytes beside the messages, which large ones would hold up. Answers the number under which the page takes
   * them.
   */
  sendBytes(bytes: Uint8Array): Promise<number>;
  edit(action: EditAction): void;
  /** Reads the selected text aloud, in place of what was read; or only ends that. */
  speak(isWanted: boolean): void;
  zoom(step: "in" | "out" | "reset"): void;
  /** From then on nothing loads that the rules refuse. */
  guard(rules: NavigationRules): void;
  on<E extends keyof PageEvents>(event: E, listener: (event: PageEvents[E]) => void): Remove;
}

export interface NavigationRequest {
  url: string;
  mainFrame: boolean;
  redirect: boolean;
}

/** Both are asked before anything is fetched, redirects included. */
export interface NavigationRules {
  allow(request: NavigationRequest): boolean;
  /** The new window itself is always refused. */
  newWindow(url: string): void;
}

export interface PageEvents {
  destroyed: undefined;
  /** "crashed": this page alone, and it stays empty until it is loaded; else it comes back by itself. */
  rendererGone: { reason: string };
  unresponsive: undefined;
  responsive: undefined;
  navigationStart: { url: string; mainFrame: boolean; sameDocument: boolean };
  committed: { url: string; mainFrame: boolean; sameDocument: boolean };
  /** True at the start of a load, false at its end. */
  loading: boolean;
  /** `code` is −3 for an aborted load, else −2. */
  loadFailed: { code: number; description: string; url: string; mainFrame: boolean };
  title: string;
}

export interface TabView {
  readonly page: Page;
  readonly history: { canGoBack: boolean; canGoForward: boolean };
  /** In CSS pixels of the window's page. */
  setBounds(bounds: Rect): void;
  /** "painted" is unseen but drawn: for captures and while an action runs. */
  setState(state: "shown" | "painted" | "hidden"): void;
  go(direction: "back" | "forward"): void;
  close(): void;
  /** `scale` shrinks the picture, `quality` is that of a JPEG, 0 to 100. */
  capture(options: { scale: number; quality: number }): Promise<TabPicture>;
  /**
   * Presses for which the rule answers true are withheld from the page and told to `pressed`. The rule's source
   * text runs in the tab: it may use its argument only.
   */
  forwardKeys(rule: (press: KeyPress) => boolean, pressed: (press: KeyPress) => void): void;
  debugger(): TabDebugger;
}

export interface TabPicture {
  /** In base64. */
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

/** A protocol session of its own; others on the same tab do not disturb it. */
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
  /** Seconds since 1970; without it the cookie lasts as long as the browser runs. */
  expirationDate?: number;
}

/** Permissions and downloads are always denied. */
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

/** The host's end of the channels that `BridgePort` opens in a page. */
export interface Channels {
  /** Request and reply; a rejection reaches the page with its message. */
  handle(channel: string, answer: (from: Sender, value: unknown) => unknown): Remove;
  /** One-way. */
  listen(channel: string, listener: (from: Sender, value: unknown) => void): Remove;
  /** Synchronous: the page stands still meanwhile, so `answer` must not wait. */
  answer(channel: string, answer: (from: Sender) => unknown): Remove;
}

/** What the page bridge script finds as `port`. */
export interface BridgePort {
  request(channel: string, value?: unknown): Promise<unknown>;
  send(channel: string, value?: unknown): void;
  ask(channel: string): unknown;
  listen(channel: string, listener: (value: unknown) => void): Remove;
  /** Path of a file that the user picked or dropped; "" for one that has none. */
  filePath(file: unknown): Promise<string>;
  /** What came by `sendBytes`, once. */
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
  /** Shown beside the label, as in "CmdOrCtrl+Shift+K". */
  keys?: string;
  /** Pressing `keys` runs the item; only for items of the application menu. */
  claimsKeys?: boolean;
  run?: () => void;
}

export type MenuItem = MenuSeparator | Submenu | MenuAction;

/** The names that the page shows in a row: from an open menu one goes on to the others by pointer or arrow. */
export interface MenuBar {
  names: { left: number; right: number }[];
  /** Whose menu is open. */
  current: number;
  /** The menu is closed, and this one is wanted. */
  go(name: number): void;
}

export interface Menus {
  /** Its claimed keys work in every window. Standard actions are items whose `run` calls Page and ShellWindow. */
  setApplicationMenu(menus: MenuItem[]): void;
  /** In CSS pixels of the window's page. Runs the picked item and answers its id, or null. */
  popup(window: ShellWindow, items: MenuItem[], at: Point, bar?: MenuBar): Promise<string | null>;
  spellChecker: SpellChecker;
}

export interface SpellChecker {
  dictionaries(): string[];
  /** Null switches it off. A change holds from the next start. */
  use(language: string | null): void;
}

export interface TrayImage {
  /** Side in points; the bitmap has `size` × `scale` pixels a side. */
  size: number;
  scale: number;
  /** One byte a pixel, row by row. */
  alpha: Uint8Array;
  /** The system may tint it. */
  template: boolean;
}

export interface TrayOptions {
  icon: TrayImage;
  tooltip: string;
  menu: MenuItem[];
  /** All zero when the system does not tell where the icon stands. */
  clicked(at: Rect): void;
  /** The system showed it, and will not show it again. */
  lost?(): void;
}

export interface Tray {
  /** Tells the desktop only what is another one than before. */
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
  /** Answers nothing when the user cancels. */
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
  /** "" or the system's error. */
  openPath(path: string): Promise<string>;
  trash(path: string): Promise<void>;
  copyImage(png: Uint8Array): Promise<boolean>;
  /** Address of a picture, "data:…". */
  fileIcon(path: string): Promise<string | null>;
  defaultBrowser(): Promise<{ name: string; icon: string | null }>;
}
