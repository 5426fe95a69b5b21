/*
 * Reads the part of a frame that is in sight: its text, its controls and what stands around them.
 * ProtocolLink.run sends readPage as source text, so it can use only what it declares itself, the
 * page's globals and hearNews, which is sent as code too. A PageMemory on the global object
 * outlasts each reading and ties references to elements. A reading takes the state, lets the
 * memory forget the last round, and walks the text, which also finds the shadow roots. It then
 * lists the controls of these roots, and describes their surroundings once all names are counted.
 */
import type { News } from "./news.ts";
import type {
  ChangeObserver,
  PageBox,
  PageChange,
  PageDocument,
  PageElement,
  PageNode,
  PageRoot,
  PageStyle,
  PageWindow,
} from "./surrounding.ts";

/**
 * Types only: these globals belong to the page where the function runs, not to the process that
 * sends it.
 */
declare const document: PageDocument;
declare const window: PageWindow;
declare const location: { readonly host: string };
declare const getComputedStyle: (element: PageElement) => PageStyle;
declare const MutationObserver: new (changed: (changes: PageChange[]) => void) => ChangeObserver;

export interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** An element of a page with which one can interact. */
export interface ElementSummary {
  /** Identifies the element within its frame as long as the document exists. */
  ref: string;
  role: string;
  /**
   * On one line and at most 512 characters; "" if no source gives a name.
   */
  name: string;
  editable: boolean;
  /**
   * Cut to the viewport, in CSS pixels from its top left corner.
   */
  bounds: Box;
  /**
   * Present only for real checkbox and radio inputs, not for elements that merely have such a
   * role.
   */
  checked?: boolean;
  options?: { value: string; label: string; selected: boolean; disabled: boolean }[];
  /** Absent for elements of the top frame. */
  frameId?: string;
}

/** The visible content of a frame. */
export interface PageReading {
  /** "" for a frame without an address of its own. */
  site: string;
  /** Changes with news in the document, its size and its scroll position. */
  state: string;
  /**
   * The page's text comes first, then a line "name: value" for each listed editable control that
   * has a value. The whole is cut at 32,000 characters.
   */
  text: string;
  elements: ElementSummary[];
  /** For each element's reference, a value that changes when the text around the element does. */
  surroundings: Record<string, string>;
  viewport: { width: number; height: number };
  scroll: { x: number; y: number };
}

/** Stored in the document, so that elements keep their references. */
interface PageMemory {
  /**
   * Random for each memory. It is part of the state and of all surroundings, so those of a new
   * document differ even if it says the same.
   */
  id: string;
  document: unknown;
  /**
   * Holds only the elements of the latest reading; one that has since left the view is no longer
   * found here.
   */
  refs: Map<string, PageElement>;
  /** The document's present state. */
  state(): string;
  /** Prepares for a new reading. */
  forget(): void;
  /** The element's reference. An element that was rendered again keeps it if everything around it says the same. */
  refOf(element: PageElement, description: string): string;
  news: News;
  /** Watches the content of a web component, whose changes are not reported to the document around it. */
  watch(root: PageRoot): void;
  /** The topmost element at a point, also inside web components. */
  at(x: number, y: number): PageElement | null;
  /**
   * Whether the element is a checkbox or radio button. Pages often draw their own and hide the real one behind it.
   */
  isBox(element: PageElement): boolean;
  /** The area to click; for a hidden checkbox, that of its label. */
  boxOf(element: PageElement): PageBox;
  /** Whether a click on the inner element also triggers the outer one. */
  holds(outer: PageElement, inner: PageElement | null): boolean;
}

export type RememberingPage = { agentMemory?: PageMemory };

/** Runs in a page, isolated from its scripts. */
export function readPage(hearNews: () => News): PageReading {
  const MAX_TEXT = 32_000;
  // Counts blank and hidden text nodes too, so that a page with little visible text cannot make
  // the walk endless.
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
  // A partial overlap is enough, but touching the edge is not: in a viewport 800 wide, a box from
  // 790 to 840 is in sight and one that starts at 800 is not.
  const isInSight = ({ left, top, right, bottom, width: w, height: h }: PageBox) =>
    w > 0 && h > 0 && right > 0 && bottom > 0 && left < width && top < height;
  // An element with display "contents" has no box of its own, so checkVisibility would reject it.
  // Full transparency hides everything but checkboxes and radio buttons, since pages lay their own
  // drawing over the real input. This uses the memory, so it may only be called once that is
  // assigned.
  const isDrawn = (element: PageElement) => {
    if (element.closest("[inert], [aria-hidden='true']")) return false;
    const { visibility, display, opacity } = getComputedStyle(element);
    const isShown = display === "contents" || element.checkVisibility();
    return visibility !== "hidden" && isShown && (opacity !== "0" || memory.isBox(element));
  };

  const remember = (): PageMemory => {
    const id = crypto.getRandomValues(new Uint32Array(4)).join("-");
    // Weak, so that removed elements can be freed. An element that leaves the view and comes back
    // still finds its reference here, although refs was emptied in between.
    const ids = new WeakMap<object, string>();
    const descriptions = new WeakMap<object, string>();
    // References of removed elements by description, in the order of the last reading. They can be
    // inherited only during the reading that follows.
    const lost = new Map<string, string[]>();
    const news = hearNews();
    let next = 1;
    const observer = new MutationObserver((changes) => news.hear(changes));
    const changes = { subtree: true, childList: true, attributes: true, characterData: true };
    const watch = (root: PageRoot) => observer.observe(root, { ...changes, characterDataOldValue: true });
    watch(document);
    return {
      id,
      document,
      refs: new Map(),
      // Changes reach the observer's callback with a delay, so the pending ones are taken first;
      // otherwise the state could miss what the page has just done. Scrolling from 0 to 120 is
      // enough for another state.
      state() {
        news.hear(observer.takeRecords());
        const { innerWidth, innerHeight, scrollX, scrollY } = window;
        const seen = [news.in(document, false), news.looksOf(document)];
        return [id, ...seen, innerWidth, innerHeight, scrollX, scrollY].join(":");
      },
      forget() {
        lost.clear();
        // Only elements that left the document give up their reference. Two removed ones with the
        // same description wait in one list, such as e4 before e7.
        for (const [ref, element] of this.refs) {
          const description = descriptions.get(element) ?? "";
          if (!element.isConnected) lost.set(description, [...(lost.get(description) ?? []), ref]);
        }
        this.refs.clear();
      },
      refOf(element, description) {
        // An element's own reference comes first, then an inherited one, then a new number. Taking
        // it off the list keeps two new elements from inheriting the same one: if only e4 is
        // waiting, the first match gets e4 and the second a new number.
        const ref = ids.get(element) ?? lost.get(description)?.shift() ?? `e${next++}`;
        ids.set(element, ref);
        descriptions.set(element, description);
        return ref;
      },
      news,
      watch,
      // The document answers with the host of a web component, so the search goes on inside its
      // root. A root may also answer with an element outside itself, such as the host; without the
      // comparison of roots, the loop could then go round forever.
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
        // A checkbox of 1 by 1 pixel counts as hidden, one of 13 by 13 does not. Other elements
        // keep their own box at any size.
        if ((box.width > 1 && box.height > 1) || !this.isBox(element)) return box;
        // To find the labels, the engine searches the whole document.
        const [label] = element.labels ?? [];
        return label?.getBoundingClientRect() ?? box;
      },
      holds(outer, inner) {
        // Climbs from the inner element the way it is displayed: through the slot that shows it,
        // and from a shadow root to its host. Null as the inner element gives false.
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
      // Every other input type counts as a textbox, even a range; whether one can type in it is
      // told by `editable`.
      return /^(submit|reset|button)$/.test(type) ? "button" : "textbox";
    }
    const roles: Record<string, string> = { a: "link", textarea: "textbox", select: "combobox" };
    return roles[localName] ?? localName;
  };
  const textsOf = (elements: Iterable<PageNode | null>) =>
    [...elements].map((element) => element?.textContent ?? "").join(" ");
  /** The text that a web component shows in this element although it is placed elsewhere. */
  const slottedText = (element: PageElement) =>
    element.getRootNode() === document
      ? ""
      : textsOf([...element.querySelectorAll("slot")].flatMap((slot) => [...(slot.assignedNodes?.() ?? [])]));
  const nameOf = (element: PageElement) => {
    const named = (element.getAttribute("aria-labelledby") ?? "").split(/\s+/).filter(Boolean);
    // The first source that is not empty wins: a button labelled "Close" that shows "×" is called
    // "Close". Ids are looked up in the element's own root, as those in a web component are
    // unknown to the document. The value is used for buttons only, so that typed text never
    // becomes a field's name.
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
  // The limit applies before the filter, so an option after the first 100 is not listed even if
  // earlier ones are left out. An option is also disabled through its list or its group.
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
  // A memory made for another document is replaced, so that its references cannot lead to elements
  // that are gone.
  if (page.agentMemory?.document !== document) page.agentMemory = remember();
  const memory = page.agentMemory as PageMemory;
  const state = memory.state();
  // Has to come before the first refOf, which needs the references of removed elements, and before
  // refs is filled again.
  memory.forget();

  const pieces: string[] = [];
  // Grows while the text is read, so the controls must be collected afterwards. A web component
  // that the walk does not reach within its limits adds no controls.
  const roots: PageRoot[] = [document];
  const range = document.createRange();
  const drawn = new Map<PageElement, boolean>();
  let length = 0;
  let count = 0;
  const readText = (top: PageNode) => {
    const walker = document.createTreeWalker(top, SHOW_ELEMENTS_AND_TEXT);
    // Both counters are shared with the calls for shadow roots, so the limits hold for the whole
    // frame. The last piece may exceed the length; the end of the function cuts it.
    while (count < MAX_TEXT_NODES && length < MAX_TEXT) {
      const node = walker.nextNode();
      if (!node) return;
      if (node.nodeType !== TEXT_NODE) {
        const element = node as PageElement;
        const { shadowRoot } = element;
        if (!shadowRoot || !isDrawn(element)) continue;
        roots.push(shadowRoot);
        // Done at every reading: observing a root again with the same observer does not report its
        // changes twice.
        memory.watch(shadowRoot);
        readText(shadowRoot);
        continue;
      }
      count++;
      // Text directly in a shadow root has no parent element, so the host stands in for it.
      const parent = node.parentElement ?? node.parentNode?.host;
      const text = collapse(node.textContent ?? "");
      if (!parent || text === "") continue;
      // Measures the text itself, since a long parent may be in sight while this part of it is
      // scrolled away.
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
  /** Text outside of these elements is not about a certain control. */
  const LANDMARKS = [
    ...["main", "nav", "header", "footer", "aside"],
    ...roles("main", "navigation", "banner", "toolbar", "tablist"),
  ].join();
  const tellsSomething = new Map<PageElement, boolean>();
  /** The element that describes a control: its row, form or question. */
  const surroundingOf = (element: PageElement) => {
    // Goes up to the first ancestor with text outside of controls. In a row with "Milk" and a
    // Delete button in separate cells, the button's cell tells nothing, so the row is the answer.
    // A landmark is still tested itself, but the search does not go beyond it.
    for (let around = element.parentElement; around; around = around.parentElement) {
      let isTelling = tellsSomething.get(around);
      if (isTelling === undefined) {
        const walker = document.createTreeWalker(around, SHOW_ELEMENTS_AND_TEXT);
        for (let node = walker.nextNode(); node && !isTelling; node = walker.nextNode()) {
          const isText = node.nodeType === TEXT_NODE && collapse(node.textContent ?? "") !== "";
          isTelling = isText && !node.parentElement?.closest(CONTROLS);
        }
        tellsSomething.set(around, isTelling === true);
      }
      if (isTelling) return around;
      if (around.matches(LANDMARKS)) return null;
    }
    return null;
  };
  const sums = new Map<PageElement, number>();
  const sumOf = (around: PageElement) => {
    let sum = sums.get(around);
    // Compared with undefined because 0 is a valid sum, as for an empty text.
    if (sum !== undefined) return sum;
    sum = 0;
    const text = collapse(around.textContent ?? "");
    // Order matters, and the result is kept to 32 bits: "ab" gives 97 × 31 + 98 = 3105. Different
    // texts may rarely share a sum.
    for (let at = 0; at < text.length; at++) sum = (Math.imul(sum, 31) + text.charCodeAt(at)) | 0;
    sums.set(around, sum);
    return sum;
  };

  const elements: ElementSummary[] = [];
  const surroundings: Record<string, string> = {};
  const arounds = new Map<string, PageElement | null>();
  const calls = new Map<string, number>();
  const wanted = [
    "a[href], button, input, textarea, select, summary, iframe, [role], [tabindex]",
    "[contenteditable]:not([contenteditable='false'])",
  ].join();
  for (const element of roots.flatMap((root) => [...root.querySelectorAll(wanted)])) {
    if (elements.length >= MAX_ELEMENTS) break;
    const box = memory.boxOf(element);
    if (!isInSight(box) || !isDrawn(element)) continue;
    const { localName, type = "", value } = element;
    // Neither such a field nor its value gets into the reading.
    if (localName === "input" && /^(password|file|hidden)$/.test(type)) continue;
    const around = surroundingOf(element);
    const name = nameOf(element);
    const call = `${roleOf(element)} ${name}`;
    // Role, name and the sum of the text around, such as "button Delete 3105", or "button Delete
    // null" without a surrounding. A new element inherits a reference only if all three agree.
    const ref = memory.refOf(element, `${call} ${around && sumOf(around)}`);
    memory.refs.set(ref, element);
    arounds.set(ref, around);
    calls.set(call, (calls.get(call) ?? 0) + 1);
    // Only the visible part counts: a box from -20 to 80 gets x 0 and width 80.
    const [x, y] = [Math.max(0, box.left), Math.max(0, box.top)];
    const summary: ElementSummary = {
      ref,
      role: roleOf(element),
      name,
      editable: isEditable(element),
      bounds: { x, y, width: Math.min(width, box.right) - x, height: Math.min(height, box.bottom) - y },
    };
    if (localName === "input" && /^(checkbox|radio)$/.test(type)) summary.checked = element.checked === true;
    if (localName === "select") summary.options = optionsOf(element);
    elements.push(summary);
    if (summary.editable && value) pieces.push(`${summary.name}: ${collapse(value).slice(0, MAX_VALUE)}`);
  }

  // Needs a pass of its own, since the number of equal names is known only after the last element.
  // With two "button Delete", both are one of many, the first as well.
  for (const { ref, role, name } of elements) {
    const around = arounds.get(ref);
    // If several elements have the same name, the text beside them distinguishes them.
    const isOneOfMany = calls.get(`${role} ${name}`) !== 1;
    surroundings[ref] = `${memory.id}:${around && memory.news.in(around, isOneOfMany)}`;
  }

  return {
    site: location.host,
    state,
    text: pieces.join("\n").slice(0, MAX_TEXT),
    elements,
    surroundings,
    viewport: { width, height },
    scroll: { x: window.scrollX, y: window.scrollY },
  };
}
