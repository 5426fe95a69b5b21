import type {
  ChangeObserver,
  PageBox,
  PageDocument,
  PageElement,
  PageNode,
  PageRoot,
  PageStyle,
  PageWindow,
} from "./surrounding.ts";

declare const document: PageDocument;
declare const window: PageWindow;
declare const getComputedStyle: (element: PageElement) => PageStyle;
declare const MutationObserver: new (changed: () => void) => ChangeObserver;

export interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Something on a page that one can act on. */
export interface ElementSummary {
  /** Names the element as long as its document lives, within its frame. */
  ref: string;
  role: string;
  name: string;
  editable: boolean;
  bounds: Box;
  checked?: boolean;
  options?: { value: string; label: string; selected: boolean; disabled: boolean }[];
  /** Absent in the top frame. */
  frameId?: string;
}

/** What one sees of a frame. */
export interface PageReading {
  /** Changes with everything that changes in the document, in its size and in how far it is scrolled. */
  mutation: string;
  text: string;
  elements: ElementSummary[];
  /** The same as long as nothing is said differently where an element stands, by its reference. */
  surroundings: Record<string, string>;
  viewport: { width: number; height: number };
  scroll: { x: number; y: number };
}

/** Stays in the document, so that elements keep their references. */
interface PageMemory {
  id: string;
  document: unknown;
  refs: Map<string, PageElement>;
  /** The document's state at this moment. */
  mutation(): string;
  refOf(element: PageElement): string;
  /** Changes in a web component are told of by itself alone. */
  watch(root: PageRoot): void;
  /** The topmost element at a point, also inside web components. */
  at(x: number, y: number): PageElement | null;
  /** A checkbox or radio button. Pages draw their own, and hide the real one in the same place. */
  isBox(element: PageElement): boolean;
  /** Where an element is pressed: a box that has no size of its own, by its label. */
  boxOf(element: PageElement): PageBox;
  /** Whether one who presses the inner element presses the outer one too. */
  holds(outer: PageElement, inner: PageElement | null): boolean;
}

export type RememberingPage = { agentMemory?: PageMemory };

/** Runs in a page, in a world of its own. */
export function readPage(): PageReading {
  const MAX_TEXT = 32_000;
  const MAX_TEXT_NODES = 10_000;
  const MAX_ELEMENTS = 300;
  const MAX_OPTIONS = 100;
  const MAX_NAME = 512;
  const MAX_VALUE = 1024;
  const SHOW_ELEMENTS_AND_TEXT = 5;
  const TEXT_NODE = 3;
  const width = window.innerWidth;
  const height = window.innerHeight;

  const collapse = (text: string) => text.replace(/\s+/g, " ").trim();
  const isInSight = ({ left, top, right, bottom, width: w, height: h }: PageBox) =>
    w > 0 && h > 0 && right > 0 && bottom > 0 && left < width && top < height;
  const isDrawn = (element: PageElement) => {
    if (element.closest("[inert], [aria-hidden='true']")) return false;
    const { visibility, display, opacity } = getComputedStyle(element);
    return visibility !== "hidden" && display !== "none" && (opacity !== "0" || memory.isBox(element));
  };

  const remember = (): PageMemory => {
    const id = crypto.getRandomValues(new Uint32Array(4)).join("-");
    const ids = new WeakMap<object, string>();
    const scrolled = new WeakMap<object, string>();
    const sizeKey = () => `${window.innerWidth}:${window.innerHeight}`;
    const scrollKey = ({ scrollLeft, scrollTop }: PageElement) => `${scrollLeft}:${scrollTop}`;
    let version = 0;
    let next = 1;
    let size = sizeKey();
    const observer = new MutationObserver(() => {
      version++;
    });
    const watch = (root: PageRoot) =>
      observer.observe(root, { subtree: true, childList: true, attributes: true, characterData: true });
    watch(document);
    window.addEventListener("resize", () => {
      if (size === sizeKey()) return;
      size = sizeKey();
      version++;
    });
    const onScroll = ({ target }: { target: unknown }) => {
      const element = target === document ? document.scrollingElement : (target as PageElement);
      if (!element || scrolled.get(element) === scrollKey(element)) return;
      scrolled.set(element, scrollKey(element));
      version++;
    };
    document.addEventListener("scroll", onScroll, true);
    return {
      id,
      document,
      refs: new Map(),
      mutation() {
        if (observer.takeRecords().length > 0) version++;
        // Events about what this reading has seen already may still be on their way.
        size = sizeKey();
        const top = document.scrollingElement;
        if (top) scrolled.set(top, scrollKey(top));
        return [id, version, window.innerWidth, window.innerHeight, window.scrollX, window.scrollY].join(":");
      },
      refOf(element) {
        const ref = ids.get(element) ?? `e${next++}`;
        ids.set(element, ref);
        return ref;
      },
      watch,
      at(x, y) {
        let element = document.elementFromPoint(x, y);
        for (;;) {
          const root: PageRoot | null | undefined = element?.shadowRoot;
          const inner: PageElement | undefined = root?.elementsFromPoint(x, y)[0];
          if (!inner || inner.getRootNode() !== root) return element;
          element = inner;
        }
      },
      isBox: (element) => element.matches("input[type=checkbox], input[type=radio]"),
      boxOf(element) {
        const box = element.getBoundingClientRect();
        if ((box.width > 1 && box.height > 1) || !this.isBox(element)) return box;
        // To find the labels the engine goes through the whole document.
        const [label] = element.labels ?? [];
        return label?.getBoundingClientRect() ?? box;
      },
      holds(outer, inner) {
        let node: PageNode | null | undefined = inner;
        while (node && node !== outer) node = node.assignedSlot ?? node.parentNode ?? node.host;
        return node === outer;
      },
    };
  };

  const roleOf = (element: PageElement) => {
    const role = element.getAttribute("role");
    if (role) return role;
    const { localName, type = "" } = element;
    if (localName === "input") {
      if (type === "checkbox" || type === "radio") return type;
      return /^(submit|reset|button)$/.test(type) ? "button" : "textbox";
    }
    const roles: Record<string, string> = { a: "link", textarea: "textbox", select: "combobox" };
    return roles[localName] ?? localName;
  };
  const textsOf = (elements: Iterable<PageNode | null>) =>
    [...elements].map((element) => element?.textContent ?? "").join(" ");
  /** What a web component shows in this element without its standing there. */
  const slottedText = (element: PageElement) =>
    element.getRootNode() === document
      ? ""
      : textsOf([...element.querySelectorAll("slot")].flatMap((slot) => [...(slot.assignedNodes?.() ?? [])]));
  const nameOf = (element: PageElement) => {
    const named = (element.getAttribute("aria-labelledby") ?? "").split(/\s+/).filter(Boolean);
    const name =
      element.getAttribute("aria-label") ||
      textsOf(named.map((id) => element.getRootNode().getElementById(id))) ||
      [...(element.labels ?? [])].map((label) => textsOf([label]) + slottedText(label)).join(" ") ||
      element.getAttribute("alt") ||
      element.getAttribute("title") ||
      element.getAttribute("placeholder") ||
      // biome-ignore lint/performance/useDomNodeTextContent: what one can't see names nothing.
      element.innerText?.trim() ||
      slottedText(element) ||
      (roleOf(element) === "button" && element.value) ||
      "";
    return collapse(name).slice(0, MAX_NAME);
  };
  const isEditable = (element: PageElement) => {
    const { localName, type = "", disabled, readOnly } = element;
    if (disabled || readOnly) return false;
    const isTextInput =
      localName === "input" && !/^(checkbox|radio|submit|reset|button|range|color|image)$/.test(type);
    return isTextInput || localName === "textarea" || element.isContentEditable === true;
  };
  const optionsOf = ({ options = [], disabled }: PageElement) =>
    [...options]
      .slice(0, MAX_OPTIONS)
      .filter(({ value }) => value.length <= 512 && !value.includes("\0"))
      .map((option) => ({
        value: option.value,
        label: collapse(option.label).slice(0, MAX_NAME),
        selected: option.selected,
        disabled: disabled === true || option.disabled || option.parentElement?.disabled === true,
      }));

  const page = globalThis as unknown as RememberingPage;
  if (page.agentMemory?.document !== document) page.agentMemory = remember();
  const memory = page.agentMemory as PageMemory;
  const mutation = memory.mutation();
  memory.refs.clear();

  const pieces: string[] = [];
  const roots: PageRoot[] = [document];
  const range = document.createRange();
  const drawn = new Map<PageElement, boolean>();
  let length = 0;
  let count = 0;
  const readText = (top: PageNode) => {
    const walker = document.createTreeWalker(top, SHOW_ELEMENTS_AND_TEXT);
    while (count < MAX_TEXT_NODES && length < MAX_TEXT) {
      const node = walker.nextNode();
      if (!node) return;
      if (node.nodeType !== TEXT_NODE) {
        const element = node as PageElement;
        const { shadowRoot } = element;
        if (!shadowRoot || !isDrawn(element)) continue;
        roots.push(shadowRoot);
        memory.watch(shadowRoot);
        readText(shadowRoot);
        continue;
      }
      count++;
      const parent = node.parentElement ?? node.parentNode?.host;
      const text = collapse(node.textContent ?? "");
      if (!parent || text === "") continue;
      range.selectNodeContents(node);
      if (!isInSight(range.getBoundingClientRect())) continue;
      let isReadable = drawn.get(parent);
      if (isReadable === undefined) {
        const isCode = parent.closest("script, style, noscript, textarea, input, select");
        isReadable = !isCode && isDrawn(parent) && isInSight(parent.getBoundingClientRect());
        drawn.set(parent, isReadable);
      }
      if (!isReadable) continue;
      pieces.push(text);
      length += text.length;
    }
  };
  if (document.body) readText(document.body);

  const roles = (...names: string[]) => names.map((name) => `[role=${name}]`);
  const CONTROLS = [
    ...["a", "button", "select", "textarea"],
    ...roles("button", "link", "tab", "menuitem", "option", "checkbox", "switch", "radio"),
    ...roles("combobox", "textbox"),
  ].join();
  /** Beyond these nothing is said about a control in particular. */
  const LANDMARKS = [
    ...["main", "nav", "header", "footer", "aside"],
    ...roles("main", "navigation", "banner", "toolbar", "tablist"),
  ].join();
  const tellsSomething = new Map<PageElement, boolean>();
  const told = new Map<PageElement, string>();
  /** What is said around a control: in its row, its form or its question. A clock may go on there. */
  const surroundingOf = (element: PageElement) => {
    let around = element.parentElement;
    for (; around?.parentElement; around = around.parentElement) {
      let isTelling = tellsSomething.get(around);
      if (isTelling === undefined) {
        const walker = document.createTreeWalker(around, SHOW_ELEMENTS_AND_TEXT);
        for (let node = walker.nextNode(); node && !isTelling; node = walker.nextNode()) {
          const isText = node.nodeType === TEXT_NODE && collapse(node.textContent ?? "") !== "";
          isTelling = isText && !node.parentElement?.closest(CONTROLS);
        }
        tellsSomething.set(around, isTelling === true);
      }
      if (isTelling) break;
      if (around.matches(LANDMARKS)) return "";
    }
    if (!around) return "";
    const known = told.get(around);
    if (known !== undefined) return known;
    const text = collapse(around.textContent ?? "").replace(/\d+(:\d\d)+([.,]\d+)?/g, ":");
    let sum = 0;
    for (let at = 0; at < text.length; at++) sum = (Math.imul(sum, 31) + text.charCodeAt(at)) | 0;
    const surrounding = `${text.length}:${sum}`;
    told.set(around, surrounding);
    return surrounding;
  };

  const elements: ElementSummary[] = [];
  const surroundings: Record<string, string> = {};
  const wanted = [
    "a[href], button, input, textarea, select, summary, iframe, [role], [tabindex]",
    "[contenteditable]:not([contenteditable='false'])",
  ].join();
  for (const element of roots.flatMap((root) => [...root.querySelectorAll(wanted)])) {
    if (elements.length >= MAX_ELEMENTS) break;
    const box = memory.boxOf(element);
    if (!isInSight(box) || !isDrawn(element)) continue;
    const { localName, type = "", value } = element;
    if (localName === "input" && /^(password|file|hidden)$/.test(type)) continue;
    const ref = memory.refOf(element);
    memory.refs.set(ref, element);
    const [x, y] = [Math.max(0, box.left), Math.max(0, box.top)];
    const summary: ElementSummary = {
      ref,
      role: roleOf(element),
      name: nameOf(element),
      editable: isEditable(element),
      bounds: { x, y, width: Math.min(width, box.right) - x, height: Math.min(height, box.bottom) - y },
    };
    if (localName === "input" && /^(checkbox|radio)$/.test(type)) summary.checked = element.checked === true;
    if (localName === "select") summary.options = optionsOf(element);
    elements.push(summary);
    surroundings[ref] = `${memory.id}:${surroundingOf(element)}`;
    if (summary.editable && value) pieces.push(`${summary.name}: ${collapse(value).slice(0, MAX_VALUE)}`);
  }

  return {
    mutation,
    text: pieces.join("\n").slice(0, MAX_TEXT),
    elements,
    surroundings,
    viewport: { width, height },
    scroll: { x: window.scrollX, y: window.scrollY },
  };
}
