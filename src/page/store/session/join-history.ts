import { sameness } from "./items.ts";
import type { Item, Turn } from "./turn.ts";
import { isText, newTurn } from "./turn.ts";

/** Turns and items added by events since the running turn began, in their order. */
export type Arrival = { turn: Turn } | { item: Item };

/**
 * Combines a newly read history with what the page shows. The history decides what exists; unchanged parts keep their
 * objects, and with them their place on the screen, their durations and what the person has opened. `arrived` is only
 * filled while a turn runs, when the history may lack the newest items.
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
  return turns.map((turn, place) => {
    const known = byIndex.get(turn.request?.turnIndex);
    if (known?.request?.text.trim() !== turn.request?.text.trim() || !known) return turn;
    known.items.value = joinItems(known.items.peek(), turn.items.peek());
    // A run that began by itself, such as a scheduled one, looked like more of this turn until its request was read.
    if (known.running.peek() && turn.endedAt && place < turns.length - 1) {
      known.running.value = false;
      known.endedAt = turn.endedAt;
    }
    return known;
  });
}

function append(turns: Turn[], item: Item): void {
  if (turns.length === 0) turns.push(newTurn(null));
  turns.at(-1)?.items.add(item);
}

function notInHistory(read: readonly Turn[], arrived: readonly Arrival[]): Arrival[] {
  const lastIndex = read.at(-1)?.request?.turnIndex ?? -1;
  // If the history contains a request, it also contains everything before it.
  const settled = arrived.findLastIndex(
    (arrival) => "turn" in arrival && (arrival.turn.request?.turnIndex ?? -1) <= lastIndex,
  );
  const known = new Set(read.at(-1)?.items.peek().map(sameness));
  return arrived.slice(settled + 1).filter((arrival) => {
    if ("turn" in arrival) return true;
    const { item } = arrival;
    return (isText(item) && item.growing.peek()) || !known.has(sameness(item));
  });
}

/** Uses the existing object for each item that was read; notes keep their place in between. */
function joinItems(shown: readonly Item[], read: readonly Item[]): readonly Item[] {
  const isRead = new Set(read.map(sameness));
  const places = placesOf(shown);
  const joined: Item[] = [];
  let next = 0;
  const passNotes = (end: number) => {
    for (const item of shown.slice(next, end))
      if (!isInHistory(item) && !isRead.has(sameness(item))) joined.push(item);
    next = end;
  };
  for (const item of read) {
    const alike = places.get(sameness(item)) ?? [];
    while ((alike.at(-1) ?? next) < next) alike.pop();
    const match = alike.pop() ?? -1;
    const known = shown[match];
    if (!known) {
      joined.push(item);
      continue;
    }
    if (known.kind === "tool" && item.kind === "tool") {
      const result = item.result.peek();
      if (result && !(result.isLeftOut && known.result.peek())) known.result.value = result;
      known.isRefused.value ||= item.isRefused.peek();
    }
    passNotes(match);
    joined.push(known);
    next = match + 1;
  }
  passNotes(shown.length);
  const unchanged = joined.length === shown.length && joined.every((item, index) => item === shown[index]);
  return unchanged ? shown : joined;
}

/** The places of items that are the same, the first at the end. */
function placesOf(items: readonly Item[]): Map<unknown, number[]> {
  const places = new Map<unknown, number[]>();
  for (let place = items.length - 1; place >= 0; place--) {
    const name = sameness(items[place] as Item);
    const alike = places.get(name);
    if (alike) alike.push(place);
    else places.set(name, [place]);
  }
  return places;
}

const isInHistory = (item: Item) => item.kind === "tool" || (isText(item) && !item.synthetic);
