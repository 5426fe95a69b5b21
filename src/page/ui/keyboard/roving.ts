import type { RefObject } from "preact";
import { useLayoutEffect, useRef } from "preact/hooks";

/**
 * Makes many elements one Tab stop: the arrow keys move between those with `data-stop`, which are rendered with
 * `tabIndex={-1}`. Right and Left open and close a stop, or move through the elements with `data-inner` in it. Enter
 * triggers a stop; if it is not a button, it triggers the element with `data-main`. With `beginsAtEnd` the focus
 * enters at the last visible stop, not at the last one used.
 */
export function useRoving<T extends HTMLElement>({ beginsAtEnd = false } = {}): RefObject<T | null> {
  const root = useRef<T>(null);
  const running = useRef<{ in: T | null; stop?: () => void }>({ in: null });
  // Without dependencies, since many lists are rendered only when their rows are known.
  useLayoutEffect(() => {
    const element = root.current;
    if (running.current.in === element) return;
    running.current.stop?.();
    running.current = { in: element, ...(element && { stop: startRoving(element, beginsAtEnd) }) };
  });
  useLayoutEffect(() => () => running.current.stop?.(), []);
  return root;
}

const STOP = "[data-stop]";
const INNER = "[data-inner]";
const CHOSEN = ["[aria-current]", "[aria-checked='true']", "[aria-selected='true']"]
  .map((chosen) => `${STOP}${chosen}`)
  .join();

function startRoving(root: HTMLElement, beginsAtEnd: boolean): () => void {
  let tabStop: HTMLElement | null = null;

  const choose = (stop: HTMLElement) => {
    if (tabStop && tabStop !== stop) tabStop.tabIndex = -1;
    tabStop = stop;
    stop.tabIndex = 0;
  };
  const ensure = () => {
    if (tabStop && root.contains(tabStop)) return;
    const stop = root.querySelector<HTMLElement>(CHOSEN) ?? root.querySelector<HTMLElement>(STOP);
    if (stop) choose(stop);
  };
  /** The scroll position before the focus moves here: the browser first scrolls to the last used stop. */
  let sight: number | undefined;
  const onSetOut = ({ key }: KeyboardEvent) => {
    if (key !== "Tab" && key !== "F6") return;
    sight = root.scrollTop;
    setTimeout(() => {
      sight = undefined;
    });
  };
  const onFocus = (event: FocusEvent) => {
    const target = event.target as HTMLElement;
    const isComing = !(event.relatedTarget instanceof Node && root.contains(event.relatedTarget));
    if (beginsAtEnd && isComing && target === tabStop && target.matches(":focus-visible")) {
      if (sight !== undefined) root.scrollTop = sight;
      const last = [...root.querySelectorAll<HTMLElement>(STOP)].findLast((stop) =>
        isInSight(stop, root, "part"),
      );
      if (last && last !== target) return last.focus({ preventScroll: true });
    }
    const stop = target.closest<HTMLElement>(STOP);
    if (stop) choose(stop);
  };
  const onKey = (event: KeyboardEvent) => {
    const target = event.target as HTMLElement;
    if (event.ctrlKey || event.metaKey || event.altKey || target.closest("input, textarea")) return;
    const stop = target.closest<HTMLElement>(STOP);
    if (!stop) return;
    const main =
      target === stop && event.key === "Enter" ? stop.querySelector<HTMLElement>("[data-main]") : null;
    if (main) {
      event.preventDefault();
      main.click();
      return;
    }
    const next = goal(root, stop, target, event.key);
    if (!next) return;
    event.preventDefault();
    event.stopPropagation();
    if (next === "toggle") stop.click();
    // A sticky heading is visible although its real place is far above, so don't scroll to that.
    else next.focus({ preventScroll: isInSight(next, root) });
  };

  const observer = new MutationObserver(ensure);
  observer.observe(root, { childList: true, subtree: true });
  if (beginsAtEnd) document.addEventListener("keydown", onSetOut, true);
  root.addEventListener("focusin", onFocus);
  root.addEventListener("keydown", onKey);
  ensure();
  return () => {
    observer.disconnect();
    document.removeEventListener("keydown", onSetOut, true);
    root.removeEventListener("focusin", onFocus);
    root.removeEventListener("keydown", onKey);
  };
}

function isInSight(element: HTMLElement, root: HTMLElement, wanted: "whole" | "part" = "whole"): boolean {
  if (!element.checkVisibility()) return false;
  const { top, bottom } = element.getBoundingClientRect();
  const sight = root.getBoundingClientRect();
  return wanted === "part"
    ? bottom > sight.top && top < sight.bottom
    : top >= sight.top && bottom <= sight.bottom;
}

function goal(
  root: HTMLElement,
  stop: HTMLElement,
  target: HTMLElement,
  key: string,
): HTMLElement | "toggle" | undefined {
  const stops = () =>
    [...root.querySelectorAll<HTMLElement>(STOP)].filter((candidate) => candidate.checkVisibility());
  const inner = [...stop.querySelectorAll<HTMLElement>(INNER)];
  const position = inner.indexOf(target);
  const isAcross = root.getAttribute("aria-orientation") === "horizontal" || root.role === "radiogroup";
  switch (key) {
    case "ArrowDown":
      return stops()[stops().indexOf(stop) + 1];
    case "ArrowUp":
      return stops()[stops().indexOf(stop) - 1];
    case "Home":
      return stops()[0];
    case "End":
      return stops().at(-1);
    case "ArrowRight":
      if (stop.ariaExpanded === "false") return "toggle";
      return isAcross ? stops()[stops().indexOf(stop) + 1] : inner[position + 1];
    case "ArrowLeft":
      if (position >= 0) return inner[position - 1] ?? stop;
      if (stop.ariaExpanded === "true") return "toggle";
      return isAcross ? stops()[stops().indexOf(stop) - 1] : undefined;
    default:
      return undefined;
  }
}
