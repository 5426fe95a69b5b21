import type { Item } from "../../../store/session/turn.ts";
import { plain } from "../../../text/plain.ts";

const elements = new WeakMap<Item, HTMLElement>();

/** For the `ref` of what an item is drawn as: so it is found again without being looked for. */
export const drawnAs = (item: Item) => (element: HTMLElement | null) => {
  if (element) elements.set(item, element);
  // Sessions left behind keep their items, which must not keep all that was drawn of them.
  else elements.delete(item);
};

export function elementOf(item: Item): HTMLElement | undefined {
  const element = elements.get(item);
  return element?.isConnected ? element : undefined;
}

/** Where a text stands below an element, also when it runs through bold words or coloured code. */
export function rangesIn(root: Element, query: string): Range[] {
  const wanted = plain(query);
  const nodes: { node: Text; start: number }[] = [];
  let text = "";
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    nodes.push({ node: node as Text, start: text.length });
    text += (node as Text).data;
  }
  const all = plain(text);
  const ranges: Range[] = [];
  let index = 0;
  const goTo = (at: number) => {
    while ((nodes[index + 1]?.start ?? Number.POSITIVE_INFINITY) <= at) index++;
    return nodes[index];
  };
  for (let at = all.indexOf(wanted); at >= 0; at = all.indexOf(wanted, at + wanted.length)) {
    const first = goTo(at);
    // The last letter, not the place behind it: that may be in the next node.
    const last = goTo(at + wanted.length - 1);
    if (!first || !last) break;
    const range = new Range();
    range.setStart(first.node, at - first.start);
    range.setEnd(last.node, at + wanted.length - last.start);
    ranges.push(range);
  }
  return ranges;
}

/** Scrolls whatever has to move, from the inside out, so that the place can be read with what stands around it. */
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
