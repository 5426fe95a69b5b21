import { CONSOLE, focusConsole, stepRegion } from "../../ui/keyboard/regions.ts";

/** The code that removes the focused element gets this time to move the focus itself. */
const GRACE = 100;

const FOCUSABLE = "button, a[href], input, textarea, select, [data-stop]";

interface Spot {
  element: HTMLElement;
  /** From the inside out, up to the part of the window. */
  around: { parent: Element; index: number }[];
}

/**
 * Moves the focus when its element disappears or is disabled, such as a deleted row or a button that waits for its
 * answer: to the nearest element, or back once the button is enabled again.
 */
export function keepFocus(): void {
  let last: Spot | undefined;
  let wasLost = false;
  // Does nothing while the mouse is used.
  let hasMouse = false;
  let isDue = false;

  const recover = () => {
    isDue = false;
    if (!last || document.activeElement !== document.body || !document.hasFocus()) return;
    const { element } = last;
    const next = element.isConnected ? element : nearest(last);
    if (next?.matches(":disabled")) return;
    if (next) next.focus();
    else if (!focusConsole()) stepRegion(true);
  };
  document.addEventListener("focusin", ({ target }) => {
    wasLost = false;
    last = target instanceof HTMLElement ? spotOf(target) : undefined;
  });
  const onMouse = () => {
    hasMouse = true;
    last = undefined;
  };
  const onKey = () => {
    hasMouse = false;
  };
  document.addEventListener("pointerdown", onMouse, true);
  document.addEventListener("keydown", onKey, true);
  new MutationObserver(() => {
    if (!last || hasMouse) return;
    const isGone = !last.element.isConnected || last.element.matches(":disabled");
    if (!isGone && !wasLost) return;
    wasLost = true;
    if (!isDue) setTimeout(recover, GRACE);
    isDue = true;
  }).observe(document, { childList: true, subtree: true, attributeFilter: ["disabled"] });
}

function spotOf(element: HTMLElement): Spot {
  const region = element.closest("[data-region]");
  const around: Spot["around"] = [];
  for (let inner: Element = element; region && inner !== region && inner.parentElement; ) {
    const parent = inner.parentElement;
    around.push({ parent, index: [...parent.children].indexOf(inner) });
    inner = parent;
  }
  return { element, around };
}

function nearest({ around }: Spot): HTMLElement | undefined {
  // After using a button beside the text field, such as "stop", the person continues writing.
  const writing = around.at(-1)?.parent.querySelector<HTMLElement>(CONSOLE);
  if (writing?.isConnected) return writing;
  for (const { parent, index } of around) {
    if (!parent.isConnected) continue;
    for (const place of [parent.children[index], parent.children[index - 1], parent]) {
      const found = [...(place?.querySelectorAll<HTMLElement>(FOCUSABLE) ?? [])].find(canTakeFocus);
      if (place instanceof HTMLElement && place.matches(FOCUSABLE) && canTakeFocus(place)) return place;
      if (found) return found;
    }
  }
  return undefined;
}

const canTakeFocus = (element: HTMLElement) => element.checkVisibility() && !element.matches(":disabled");
