// The parts of the DOM that the agent's scripts use. The host's code has no types for it, and these scripts are
// functions in the host whose text is sent to a page.

export interface PageBox {
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
  readonly width: number;
  readonly height: number;
}

export interface PageNode {
  readonly nodeType: number;
  readonly isConnected: boolean;
  readonly textContent: string | null;
  readonly parentElement: PageElement | null;
  readonly parentNode: PageNode | null;
  /** The place in a web component where the node is shown. */
  readonly assignedSlot?: PageNode | null;
  /** Only for a shadow root. */
  readonly host?: PageElement;
  getRootNode(): PageRoot;
  contains(other: unknown): boolean;
}

interface PageOption {
  readonly value: string;
  readonly label: string;
  selected: boolean;
  readonly disabled: boolean;
  readonly parentElement: { readonly disabled?: boolean } | null;
}

export interface PageElement extends PageNode {
  readonly localName: string;
  readonly isContentEditable?: boolean;
  readonly innerText?: string;
  readonly scrollLeft: number;
  readonly scrollTop: number;
  readonly clientLeft: number;
  readonly clientWidth: number;
  readonly clientHeight: number;
  readonly offsetWidth: number;
  readonly offsetHeight: number;
  /** Only for fields. */
  readonly type?: string;
  value?: string;
  readonly checked?: boolean;
  readonly disabled?: boolean;
  readonly readOnly?: boolean;
  readonly multiple?: boolean;
  readonly options?: Iterable<PageOption>;
  readonly labels?: Iterable<PageElement> | null;
  readonly control?: PageElement | null;
  readonly shadowRoot: PageRoot | null;
  /** Only for a slot. */
  assignedNodes?(): Iterable<PageNode>;
  querySelectorAll(selector: string): Iterable<PageElement>;
  getAttribute(name: string): string | null;
  matches(selector: string): boolean;
  closest(selector: string): PageElement | null;
  getBoundingClientRect(): PageBox;
  getClientRects(): Iterable<PageBox>;
  /** False inside a closed `<details>`, and for an element without a box of its own. */
  checkVisibility(): boolean;
  scrollIntoView(how: { block: "nearest"; inline: "nearest"; behavior: "instant" }): void;
  focus(): void;
  dispatchEvent(event: unknown): boolean;
}

/** The document, or the shadow root of a web component. */
export interface PageRoot extends PageNode {
  readonly activeElement: PageElement | null;
  getElementById(id: string): PageElement | null;
  querySelectorAll(selector: string): Iterable<PageElement>;
  elementFromPoint(x: number, y: number): PageElement | null;
  /** From top to bottom, including the slots that show text from outside. */
  elementsFromPoint(x: number, y: number): PageElement[];
}

export interface PageDocument extends PageRoot {
  readonly body: PageNode | null;
  readonly scrollingElement: PageElement | null;
  createRange(): { selectNodeContents(node: PageNode): void; getBoundingClientRect(): PageBox };
  createTreeWalker(root: PageNode, show: number): { nextNode(): PageNode | null };
  addEventListener(event: "scroll", listener: (event: { target: unknown }) => void, capture: true): void;
  removeEventListener(event: "scroll", listener: () => void, capture: true): void;
}

export interface PageWindow {
  readonly innerWidth: number;
  readonly innerHeight: number;
  readonly scrollX: number;
  readonly scrollY: number;
  addEventListener(event: "resize", listener: () => void): void;
}

export interface PageStyle {
  readonly visibility: string;
  readonly display: string;
  readonly opacity: string;
  readonly transform: string;
  readonly paddingLeft: string;
  readonly paddingTop: string;
  readonly paddingRight: string;
  readonly paddingBottom: string;
  readonly borderLeftWidth: string;
  readonly borderTopWidth: string;
}

export interface PageChange {
  readonly type: "attributes" | "characterData" | "childList";
  readonly target: PageNode;
  readonly oldValue: string | null;
  readonly addedNodes: Iterable<PageNode>;
  readonly removedNodes: Iterable<PageNode>;
}

export interface ChangeObserver {
  observe(target: unknown, options: Record<string, boolean>): void;
  takeRecords(): PageChange[];
}
