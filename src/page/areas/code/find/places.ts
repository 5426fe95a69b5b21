import type { Item } from "../../../store/session/turn.ts";
import { placesIn, plain } from "../../../text/plain.ts";

const BLOCKS = "p, li, td, th, pre, h1, h2, h3, h4, h5, h6";

const elements = new WeakMap<Item, HTMLElement>();

/** A `ref` that notes the element in which an item is rendered. */
export const drawnAs = (item: Item) => (element: HTMLElement | null) => {
  if (element) elements.set(item, element);
  // Removed with the element, since items live longer.
  else elements.delete(item);
};

export function elementOf(item: Item): HTMLElement | undefined {
  const element = elements.get(item);
  return element?.isConnected ? element : undefined;
}

/**
 * The ranges of a text below an element, also when it is spread over bold words or coloured code. The browser adjusts each
 * `Range` whenever an element is removed; with thousands of them the window would stand still for minutes.
 */
export function rangesIn(root: Element, query: string): StaticRange[] {
  const wanted = plain(query);
  const nodes: { node: Text; start: number; places: readonly number[] | undefined }[] = [];
  let all = "";
  let block: Element | null | undefined;
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    const { data } = node as Text;
    const within = node.parentElement?.closest(BLOCKS);
    // No word goes on in the next line of a list.
    if (within !== block) all += "\n";
    block = within;
    nodes.push({ node: node as Text, start: all.length, places: placesIn(data) });
    all += plain(data);
  }
  const ranges: StaticRange[] = [];
  let index = 0;
  const goTo = (at: number) => {
    while ((nodes[index + 1]?.start ?? Number.POSITIVE_INFINITY) <= at) index++;
    return nodes[index];
  };
  for (let at = all.indexOf(wanted); at >= 0; at = all.indexOf(wanted, at + wanted.length)) {
    const first = goTo(at);
    // The position of the last letter, since the position after it may be in the next node.
    const last = goTo(at + wanted.length - 1);
    if (!first || !last) break;
    const [from, to] = [at - first.start, at + wanted.length - last.start];
    ranges.push(
      new StaticRange({
        startContainer: first.node,
        startOffset: first.places?.[from] ?? from,
        endContainer: last.node,
        endOffset: last.places?.[to] ?? to,
      }),
    );
  }
  return ranges;
}

/** Scrolls all boxes around the range, from the inside out, so that it is visible with some text around it. */
export function bringIntoSight(range: Range, scroller: HTMLElement): void {
  for (let box = range.startContainer.parentElement; box; box = box.parentElement) {
    const isScrolled = box.scrollHeight > box.clientHeight && getComputedStyle(box).overflowY !== "visible";
    if (isScrolled) {
      const place = range.getBoundingClientRect();
      const sight = box.getBoundingClientRect();
      const isSeen =
        place.top > sight.top + sight.height / 6 && place.bottom < sight.bottom - sight.height / 6;
      if (!isSeen) box.scrollTop += place.top - sight.top - sight.height / 3;
    }
    if (box === scroller) return;
  }
}
