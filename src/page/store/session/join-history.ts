import type { Item, ToolItem, Turn } from "./turn.ts";
import { isText, newTurn } from "./turn.ts";

/** What events brought since the running turn began, in the order in which it came. */
export type Arrival = { turn: Turn } | { item: Item };

/**
 * The history as it was just read, joined with what the page already shows. The history decides what there is; what
 * is the same keeps its object, and with it its place on the screen, its durations and what the person opened.
 * `arrived` is not empty only while a turn runs: the history may still lack the newest of it.
 */
export function joinHistory(
  shown: readonly Turn[],
  read: readonly Turn[],
  arrived: readonly Arrival[],
): Turn[] {
  const turns = [...read];
  for (const arrival of notInHistory(read, arrived)) {
    if ("turn" in arrival) turns.push(newTurn(arrival.turn.request));
    else append(turns, arrival.item);
  }
  const byIndex = new Map(shown.map((turn) => [turn.request?.turnIndex, turn]));
  return turns.map((turn) => {
    const known = byIndex.get(turn.request?.turnIndex);
    if (known?.request?.text.trim() !== turn.request?.text.trim() || !known) return turn;
    known.items.value = joinItems(known.items.peek(), turn.items.peek());
    return known;
  });
}

function append(turns: Turn[], item: Item): void {
  if (turns.length === 0) turns.push(newTurn(null));
  const last = turns.at(-1);
  if (last) last.items.value = [...last.items.peek(), item];
}

function notInHistory(read: readonly Turn[], arrived: readonly Arrival[]): Arrival[] {
  const lastIndex = read.at(-1)?.request?.turnIndex ?? -1;
  // What came before a request that the history holds is in the history too.
  const settled = arrived.findLastIndex(
    (arrival) => "turn" in arrival && (arrival.turn.request?.turnIndex ?? -1) <= lastIndex,
  );
  const known = read.at(-1)?.items.peek() ?? [];
  return arrived.slice(settled + 1).filter((arrival) => {
    if ("turn" in arrival) return true;
    const { item } = arrival;
    if (item.kind === "tool") return !known.some((other) => isSameTool(item, other));
    return !isText(item) || item.growing.peek() || !known.some((other) => isSameText(item, other));
  });
}

/** The items read, each as the object that already shows it; notes keep their place between them. */
function joinItems(shown: readonly Item[], read: readonly Item[]): readonly Item[] {
  const joined: Item[] = [];
  let next = 0;
  const passNotes = (end: number) => {
    for (const item of shown.slice(next, end))
      if (!isInHistory(item) && !read.includes(item)) joined.push(item);
    next = end;
  };
  for (const item of read) {
    const match = indexFrom(shown, next, (candidate) => isSame(candidate, item));
    const known = shown[match];
    if (!known) {
      joined.push(item);
      continue;
    }
    if (known.kind === "tool" && item.kind === "tool") {
      known.result.value = item.result.peek() ?? known.result.peek();
    }
    passNotes(match);
    joined.push(known);
    next = match + 1;
  }
  passNotes(shown.length);
  const unchanged = joined.length === shown.length && joined.every((item, index) => item === shown[index]);
  return unchanged ? shown : joined;
}

function indexFrom(items: readonly Item[], start: number, matches: (item: Item) => boolean): number {
  for (let index = start; index < items.length; index++) {
    const item = items[index];
    if (item && matches(item)) return index;
  }
  return -1;
}

const isInHistory = (item: Item) => item.kind === "tool" || (isText(item) && !item.synthetic);

function isSame(shown: Item, read: Item): boolean {
  return shown === read || isSameText(shown, read) || (read.kind === "tool" && isSameTool(read, shown));
}

function isSameTool(tool: ToolItem, other: Item): boolean {
  return other.kind === "tool" && other.callId !== "" && other.callId === tool.callId;
}

function isSameText(item: Item, other: Item): boolean {
  return (
    isText(item) &&
    isText(other) &&
    item.kind === other.kind &&
    item.text.peek().trim() === other.text.peek().trim()
  );
}
