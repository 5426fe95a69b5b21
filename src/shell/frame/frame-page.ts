import type { Rect, WindowOptions } from "../contract.ts";
import type { PageDocument, PageElement, PageWindow, PermissionEvent, ViewElement } from "./surrounding.ts";

declare const window: PageWindow;
declare const document: PageDocument;
declare const location: { href: string };
declare const toShell: (message: string) => void;

/**
 * The area that moves the window. It must be in the frame page, since the page's own title bar can't move the window
 * from inside a view.
 */
export type DragStrip = NonNullable<WindowOptions["strip"]>;

export interface ViewPlace {
  bounds?: Rect;
  /** Below 1 the view is drawn smaller than the size for which the page is laid out. */
  scale?: number;
  /** The agent has chosen the size for which the page is laid out, so the window's zoom doesn't change it. */
  isSized?: boolean;
  state: "shown" | "painted" | "hidden";
}

/** The functions of a frame page that the host calls. */
export interface FrameCalls {
  holdsViews(): boolean;
  /** Shows the view that is already in the frame page, and returns its id. */
  showPage(strip?: DragStrip): string;
  /** Adds a hidden tab above the page. */
  addView(id: string, partition: string): void;
  removeView(id: string): void;
  placeView(id: string, place: ViewPlace): void;
  focusView(id: string): void;
  reloadView(id: string): void;
  stopView(id: string): void;
  zoomView(id: string, step: "in" | "out" | "reset"): Promise<void>;
  /** The zoom of the page's view; 1 without a view, since then this whole document is zoomed. */
  zoom(): Promise<number>;
  workAreas(): Promise<Rect[]>;
  dark(): boolean;
  keyBesideOne(): Promise<string>;
  /** Sets the colours of the window itself, whose buttons lie over the page. */
  paint(dark: boolean): void;
  copyImage(base64: string): Promise<boolean>;
  setBadge(count: number): void;
  notify(id: number, title: string, body: string): void;
}

/**
 * The script of a window's frame page, which only arranges views. The host calls `frame`, and is told events through
 * `toShell`.
 */
export function framePage(plain: boolean): void {
  if ("frame" in globalThis || window !== window.top) return;
  if (!plain && !location.href.startsWith("isolated-app:")) return;
  const views = new Map<string, ViewElement>();
  const sized = new WeakSet<ViewElement>();
  const tell = (name: string, value?: unknown) => toShell(JSON.stringify([[name, value]]));
  let page: ViewElement | undefined;
  let layStrip = (_zoom: number) => {};

  const place = (view: PageElement, { bounds, scale = 1, state }: ViewPlace) => {
    const { x = 0, y = 0, width = 0, height = 0 } = bounds ?? {};
    // Puts the view behind the page, where it is invisible. The engine still draws it, and clicks still reach its
    // frames.
    const painted = "z-index: -1;";
    view.style.cssText =
      `position: fixed; border: 0; left: ${x}px; top: ${y}px; width: ${width}px; height: ${height}px;` +
      `transform-origin: 0 0; transform: ${scale === 1 ? "none" : `scale(${scale})`};` +
      (state === "hidden" ? "visibility: hidden;" : state === "painted" ? painted : "");
    // Keeps the Tab key from moving the focus into an invisible view.
    if (state === "shown") view.removeAttribute("tabindex");
    else view.tabIndex = -1;
  };

  const keep = (id: string, view: ViewElement) => {
    // The host answers the page's dialogs; without this the engine would dismiss them.
    view.addEventListener("dialog", (event) => event.preventDefault());
    views.set(id, view);
  };

  /** Text in a tab's page is enlarged like the text around it. */
  const zoomTab = async (tab: ViewElement) => {
    const zoom = sized.has(tab) ? 1 : await frame.zoom();
    if (zoom !== (await tab.getZoom())) tab.setZoom(zoom);
  };

  const frame: FrameCalls = {
    holdsViews: () => "HTMLControlledFrameElement" in globalThis,
    showPage(strip) {
      const view = document.querySelector("controlledframe");
      if (!view) throw new Error("This window has no page.");
      page = view;
      const { id, src: blank } = view;
      view.addEventListener("permissionrequest", (event) => {
        const { permission, request } = event as PermissionEvent;
        if (permission === "media") request.allow();
      });
      view.style.cssText =
        "position: fixed; border: 0; left: 0; top: 0; width: 100%; height: 100%; opacity: 0;";
      // An empty view is white even in a dark window, so it stays transparent until it has a page.
      const appear = () => {
        view.style.opacity = "1";
      };
      view.addEventListener("contentload", () => view.src === blank || appear());
      setTimeout(appear, 3000);
      if (strip) addStrip(view, strip);
      keep(id, view);
      view.focus();
      return id;
    },
    addView(id, partition) {
      const view = document.createElement("controlledframe");
      view.partition = partition;
      view.src = `about:blank#${id}`;
      place(view, { state: "hidden" });
      // The engine forgets the zoom with each document; otherwise it would store it for the site.
      view.addEventListener("loadcommit", () => {
        view.setZoomMode("per-view");
        void zoomTab(view);
      });
      keep(id, view);
      document.body.append(view);
    },
    removeView(id) {
      views.get(id)?.remove();
      views.delete(id);
    },
    placeView(id, where) {
      const view = views.get(id);
      if (!view) return;
      place(view, where);
      if (sized.has(view) === !!where.isSized) return;
      if (where.isSized) sized.add(view);
      else sized.delete(view);
      void zoomTab(view);
    },
    focusView(id) {
      const view = views.get(id);
      // A click can move the keyboard to another view without an event here, so this document may wrongly consider
      // the view focused.
      if (document.activeElement === view) view?.blur();
      view?.focus();
    },
    reloadView: (id) => views.get(id)?.reload(),
    stopView: (id) => views.get(id)?.stop(),
    async zoomView(id, step) {
      const view = views.get(id);
      const root = document.documentElement.style;
      const steps = [0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3];
      const now = view ? await view.getZoom() : Number(root.getPropertyValue("zoom") || 1);
      const larger = steps.find((factor) => factor > now + 0.01) ?? 3;
      const smaller = steps.reverse().find((factor) => factor < now - 0.01) ?? 0.5;
      const next = step === "reset" ? 1 : step === "in" ? larger : smaller;
      if (view) view.setZoom(next);
      if (view === page) layStrip(next);
      else root.setProperty("zoom", String(next));
      for (const tab of views.values()) if (tab !== page) void zoomTab(tab);
    },
    zoom: async () => (page ? page.getZoom() : 1),
    async workAreas() {
      // Without the permission or support for it, only the window's own screen is known.
      const all = await window.getScreenDetails().then(
        ({ screens }) => screens,
        () => [window.screen],
      );
      return all
        .toSorted((one, other) => Number(other.isPrimary) - Number(one.isPrimary))
        .map((screen) => ({
          x: screen.availLeft,
          y: screen.availTop,
          width: screen.availWidth,
          height: screen.availHeight,
        }));
    },
    dark: () => window.matchMedia("(prefers-color-scheme: dark)").matches,
    async keyBesideOne() {
      const { navigator } = globalThis as unknown as {
        navigator: { keyboard?: { getLayoutMap(): Promise<ReadonlyMap<string, string>> } };
      };
      return (await navigator.keyboard?.getLayoutMap())?.get("Backquote") ?? "`";
    },
    paint(dark) {
      for (const colour of document.querySelectorAll("meta[name=theme-color]")) {
        colour.setAttribute("content", dark ? "#0f0f10" : "#f2f4f6");
      }
      if (!plain) document.documentElement.style.setProperty("color-scheme", dark ? "dark" : "light");
    },
    async copyImage(base64) {
      const { ClipboardItem, navigator } = globalThis as unknown as {
        ClipboardItem: new (items: object) => object;
        navigator: { clipboard: { write(items: object[]): Promise<void> } };
      };
      const png = new Blob([Uint8Array.from(atob(base64), (sign) => sign.charCodeAt(0))], {
        type: "image/png",
      });
      // Only a focused document may write to the clipboard, so the view gives up the focus for a moment.
      const focused = document.activeElement;
      focused?.blur();
      try {
        await navigator.clipboard.write([new ClipboardItem({ "image/png": png })]);
        return true;
      } catch {
        return false;
      } finally {
        focused?.focus();
      }
    },
    setBadge(count) {
      const { navigator } = globalThis as unknown as {
        navigator: { setAppBadge(count: number): Promise<void> };
      };
      navigator.setAppBadge(count).catch(() => {});
    },
    notify(id, title, body) {
      const { Notification } = globalThis as unknown as {
        Notification: new (title: string, options: object) => PageElement;
      };
      new Notification(title, { body }).addEventListener("click", () => tell("notification", id));
    },
  };
  const addStrip = (view: ViewElement, { left, height }: DragStrip) => {
    const strip = document.createElement("div");
    document.body.append(strip);
    layStrip = (zoom) => {
      // In full screen the window can't be moved, and the page has a button in this place.
      const isFull = window.matchMedia("(display-mode: fullscreen)").matches;
      strip.style.cssText =
        `position: fixed; z-index: 1; top: 0; right: 138px; left: ${left * zoom}px; height: ${height * zoom}px;` +
        `app-region: drag; display: ${isFull ? "none" : "block"};`;
    };
    const lay = () => void view.getZoom().then(layStrip);
    view.addEventListener("loadstop", lay);
    window.addEventListener("resize", lay);
  };
  Object.assign(globalThis, { frame });
  // Keys typed in this document belong to a view, unless one of its menus or questions is open.
  const isBetweenViews = () =>
    document.activeElement === document.body || !!document.activeElement?.partition;
  if (!plain) Object.defineProperty(globalThis, "driven", { get: isBetweenViews });

  const bounds = () => tell("bounds", { width: window.innerWidth, height: window.innerHeight });
  window.addEventListener("resize", bounds);
  document.addEventListener("visibilitychange", bounds);
  window.addEventListener("beforeunload", (event) => {
    const { screenX: x, screenY: y, outerWidth: width, outerHeight: height } = window;
    tell("closing", { x, y, width, height });
    // The engine asks the person, unless the host finds no unsaved text in the tabs.
    if (views.size > 1) event.preventDefault();
  });
  window.addEventListener("blur", () => tell("focus", false));
  window.addEventListener("focus", () => {
    tell("focus", true);
    // The frame page has no field of its own, so the page gets the keyboard.
    if (document.activeElement === document.body) page?.focus();
  });
  window
    .matchMedia("(prefers-color-scheme: dark)")
    .addEventListener("change", () => tell("dark", frame.dark()));
  window.getScreenDetails().then(
    (details) =>
      details.addEventListener("screenschange", async () => tell("workAreas", await frame.workAreas())),
    () => {},
  );
  bounds();
  if (document.body) tell("ready");
  else document.addEventListener("DOMContentLoaded", () => tell("ready"));
}
