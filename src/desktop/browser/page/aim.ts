import type { RememberingPage } from "./read-page.ts";
import type { PageBox, PageDocument, PageElement, PageNode, PageWindow } from "./surrounding.ts";

declare const document: PageDocument;
declare const window: PageWindow;
declare const Event: new (name: string, options: { bubbles: boolean }) => unknown;

export interface Aim {
  /** The action for which the element is looked up. */
  action: "click" | "fill" | "select_option" | "set_checked";
  /** If absent, the topmost element at the point is meant. */
  ref?: string;
  /** In pixels of the frame. */
  point?: { x: number; y: number };
  values?: string[];
  /** The text for a field in which one can't type, such as one for a date. */
  text?: string;
  /** Select the options or focus the field if all checks pass. */
  apply?: boolean;
}

interface Hit {
  x: number;
  y: number;
  checked: boolean;
  /** The field already has its value. */
  isFilled: boolean;
}

/** Runs in a page: finds the agent's target, and refuses elements that it has not seen or may not touch. */
export function aimAt({ action, ref, point, values = [], text = "", apply }: Aim): Hit {
  const memory = (globalThis as unknown as RememberingPage).agentMemory;
  const fail = (message: string): never => {
    throw message;
  };
  if (!memory) return fail("Page changed; read the page again");
  const found = ref === undefined ? point && memory.at(point.x, point.y) : memory.refs.get(ref);
  const element = found?.isConnected ? found : fail("Browser target is no longer visible");

  const tellPage = () => {
    for (const name of ["input", "change"]) element.dispatchEvent(new Event(name, { bubbles: true }));
  };

  const labelled = element.closest("label")?.control;
  const isInput = (type: string) =>
    element.closest(`input[type=${type}]`) !== null || labelled?.matches(`input[type=${type}]`) === true;
  if (isInput("file")) fail("File uploads are not supported by browser_use");
  if (isInput("password")) fail("Password entry is not supported by browser_use");
  if (element.matches("iframe, frame")) fail("Read the frame again and use one of its element references");
  if (element.disabled || element.closest("[inert], [aria-disabled='true']"))
    fail("Browser target is disabled");
  if (action === "fill") {
    const isOther = /^(file|hidden|checkbox|radio|submit|reset|button|range|color|image)$/;
    const isText = element.localName === "input" && !isOther.test(element.type ?? "");
    const takesText = isText || element.localName === "textarea" || element.isContentEditable === true;
    if (!takesText || element.readOnly) fail("Browser target is not an editable text field");
  }

  const box = memory.boxOf(element);
  const { innerWidth, innerHeight } = window;
  const [left, top] = [Math.max(0, box.left), Math.max(0, box.top)];
  const [right, bottom] = [Math.min(innerWidth, box.right), Math.min(innerHeight, box.bottom)];
  const middle = (area: PageBox) => ({ x: (area.left + area.right) / 2, y: (area.top + area.bottom) / 2 });
  const center = point ?? { x: (left + right) / 2, y: (top + bottom) / 2 };
  // The centre of a link that is broken over two lines may be outside of it.
  const lines = ref === undefined ? [] : [...element.getClientRects()].map(middle);
  const isOn = ({ x, y }: { x: number; y: number }) => memory.holds(element, memory.at(x, y));
  const { x, y } = isOn(center) || lines.length < 2 ? center : (lines.find(isOn) ?? center);
  const isInside = x >= 0 && y >= 0 && x < innerWidth && y < innerHeight;
  if (!isInside || right <= left || bottom <= top) fail("Browser target is outside the viewport");
  const hit = memory.at(x, y);
  // A link inside the label has its own effect.
  const isLabel =
    memory.isBox(element) &&
    !hit?.closest("a, button, input, select, textarea") &&
    [...(element.labels ?? [])].some((label) => memory.holds(label, hit));
  const isPressed = isLabel || memory.holds(element, hit);
  /** The agent is also told what a list with its own scroll bar doesn't show at the moment. */
  const isBroughtIntoSight = () => {
    element.scrollIntoView({ block: "nearest", inline: "nearest", behavior: "instant" });
    const now = memory.boxOf(element);
    return now.left !== box.left || now.top !== box.top;
  };
  if (!isPressed) {
    const hasMoved = ref !== undefined && (isOn(middle(memory.boxOf(element))) || isBroughtIntoSight());
    fail(hasMoved ? "Browser target moves too fast" : "Browser target is covered by another element");
  }

  if (action === "set_checked" && !element.matches("input[type=checkbox]")) {
    fail("Browser target is not a checkbox");
  }
  if (action === "select_option") {
    if (element.localName !== "select") fail("Browser target is not a select control");
    if (!element.multiple && values.length !== 1) fail("Select control accepts only one option");
    const options = [...(element.options ?? [])];
    for (const value of values) {
      const matching = options.filter((option) => option.value === value);
      const [option] = matching;
      if (!option || matching.length > 1 || option.disabled || option.parentElement?.disabled) {
        fail("Select option is missing, ambiguous or disabled");
      }
    }
    if (apply) {
      for (const option of options) option.selected = values.includes(option.value);
      tellPage();
    }
  }
  // In fields of these types, parts of a typed text get lost: "12,5" could become 125.
  const formats: Record<string, string> = {
    number: "12.5",
    date: "2026-12-30",
    time: "14:30",
    "datetime-local": "2026-12-30T14:30",
    month: "2026-12",
    week: "2026-W53",
  };
  const format = formats[element.type ?? ""];
  if (action === "fill" && apply) {
    element.focus();
    let focused: PageElement | null = document.activeElement;
    while (focused !== element && focused?.shadowRoot?.activeElement)
      focused = focused.shadowRoot.activeElement;
    if (focused !== element) fail("Browser target could not receive focus");
    if (format) {
      const before = element.value ?? "";
      element.value = text;
      if (element.value === "" && text !== "") {
        element.value = before;
        fail(`Browser target takes a ${element.type} only, such as ${format}`);
      }
      tellPage();
    }
  }
  return { x, y, checked: element.checked === true, isFilled: format !== undefined };
}

/** Runs in a page: the reference of the element at this point, if the agent knows it. */
export function refAt(x: number, y: number): string | undefined {
  const memory = (globalThis as unknown as RememberingPage).agentMemory;
  const refs = [...(memory?.refs ?? [])];
  let node: PageNode | null | undefined = memory?.at(x, y);
  for (; node; node = node.assignedSlot ?? node.parentNode ?? node.host) {
    const known = refs.find(([, one]) => one === node);
    if (known) return known[0];
  }
  return undefined;
}

/** Runs in a page: whether this checkbox exists and has the wanted state. */
export function isChecked(ref: string, wanted: boolean): boolean {
  const element = (globalThis as unknown as RememberingPage).agentMemory?.refs.get(ref);
  return element?.isConnected === true && element.checked === wanted;
}
