// The parts of the browser's API that the layer's page scripts use. The host's types don't include the DOM, and these
// scripts are functions of the host's code whose text is injected into pages.

interface Style {
  cssText: string;
  opacity: string;
  getPropertyValue(name: string): string;
  setProperty(name: string, value: string): void;
}

export interface PageElement {
  id: string;
  className: string;
  textContent: string | null;
  tabIndex: number;
  disabled: boolean;
  value: string;
  src: string;
  partition: string;
  readonly style: Style;
  readonly children: ArrayLike<PageElement>;
  readonly parentElement: PageElement | null;
  readonly scrollHeight: number;
  append(...children: (PageElement | string)[]): void;
  attachShadow(options: { mode: "closed" }): PageElement & { readonly activeElement: PageElement | null };
  remove(): void;
  contains(other: unknown): boolean;
  setAttribute(name: string, value: string): void;
  removeAttribute(name: string): void;
  addEventListener(
    event: string,
    listener: (event: PageEvent) => void,
    options?: boolean | { once: boolean },
  ): void;
  getBoundingClientRect(): {
    left: number;
    top: number;
    right: number;
    bottom: number;
    width: number;
    height: number;
  };
  focus(options?: { preventScroll?: boolean; focusVisible?: boolean }): void;
  blur(): void;
  select(): void;
  setSelectionRange(start: number, end: number): void;
}

/** An element that shows a page of another site. */
export interface ViewElement extends PageElement {
  reload(): void;
  stop(): void;
  setZoom(factor: number): void;
  getZoom(): Promise<number>;
  setZoomMode(mode: "per-view"): void;
}

export interface PagePort {
  onmessage: (event: PageEvent) => void;
  postMessage(value: unknown, transfer?: ArrayBuffer[]): void;
}

export interface PageEvent {
  readonly isTrusted: boolean;
  readonly type: string;
  readonly timeStamp: number;
  readonly keyCode: number;
  readonly clientX: number;
  readonly clientY: number;
  readonly target: unknown;
  readonly key: string;
  readonly code: string;
  readonly ctrlKey: boolean;
  readonly metaKey: boolean;
  readonly shiftKey: boolean;
  readonly altKey: boolean;
  readonly repeat: boolean;
  readonly isComposing: boolean;
  readonly defaultPrevented: boolean;
  readonly data: unknown;
  readonly source: unknown;
  readonly ports: PagePort[];
  getModifierState(key: string): boolean;
  composedPath(): PageElement[];
  preventDefault(): void;
  stopPropagation(): void;
  stopImmediatePropagation(): void;
}

/** A page in a view asks for a permission. Without an answer it is refused. */
export interface PermissionEvent extends PageEvent {
  /** "media" is the microphone or the camera. */
  readonly permission: string;
  readonly request: { allow(): void };
}

interface Screen {
  availLeft: number;
  availTop: number;
  availWidth: number;
  availHeight: number;
  isPrimary: boolean;
}

interface EventSource {
  addEventListener(
    event: string,
    listener: (event: PageEvent) => void,
    options?: boolean | { capture: boolean; passive: boolean },
  ): void;
  removeEventListener(event: string, listener: (event: PageEvent) => void, capture?: boolean): void;
}

export interface PageWindow extends EventSource {
  readonly top: unknown;
  readonly screen: Screen;
  readonly innerWidth: number;
  readonly innerHeight: number;
  readonly outerWidth: number;
  readonly outerHeight: number;
  readonly screenX: number;
  readonly screenY: number;
  postMessage(value: unknown, origin: string, ports: PagePort[]): void;
  matchMedia(query: string): EventSource & { readonly matches: boolean };
  getScreenDetails(): Promise<EventSource & { screens: Screen[] }>;
  getSelection(): unknown;
  prompt(text: string): string | null;
}

export interface PageDocument extends EventSource {
  readonly title: string;
  readonly head: PageElement;
  readonly body: PageElement;
  readonly documentElement: PageElement;
  readonly activeElement: PageElement | null;
  readonly visibilityState: "visible" | "hidden";
  createElement(name: "controlledframe"): ViewElement;
  createElement(name: string): PageElement;
  querySelector(name: "controlledframe"): ViewElement | null;
  querySelectorAll(selector: string): Iterable<PageElement>;
  getElementsByTagName(name: string): Iterable<PageElement>;
  hasFocus(): boolean;
}

/**
 * Returns the source text that runs `script` in a page. The function may only use its arguments and the page's
 * globals.
 */
export function scriptText<Values extends unknown[]>(
  script: (...values: Values) => unknown,
  ...values: Values
): string {
  return `(${script})(${values.map((value) => JSON.stringify(value)).join(", ")});`;
}
