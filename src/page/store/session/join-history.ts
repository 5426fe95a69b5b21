import type { Item, ToolItem, Turn } from "./turn.ts";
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
  const last = turns.at(-1);
  if (last) last.items.value = [...last.items.peek(), item];
}

function notInHistory(read: readonly Turn[], arrived: readonly Arrival[]): Arrival[] {
  const lastIndex = read.at(-1)?.request?.turnIndex ?? -1;
  // If the history contains a request, it also contains everything before it.
  const settled = arrived.findLastIndex(
    (arrival) => "turn" in arrival && (arrival.turn.request?.turnIndex ?? -1) <= lastIndex,
  );
  const known = read.at(-1)?.items.peek() ?? [];
  return arrived.slice(settled + 1).filter((arrival) => {
    if ("turn" in arrival) return true;
    const { item } = arrival;
    return (isText(item) && item.growing.peek()) || !known.some((other) => isSame(item, other));
  });
}

/** Uses the existing object for each item that was read; notes keep their place in between. */
function joinItems(shown: readonly Item[], read: readonly Item[]): readonly Item[] {
  const joined: Item[] = [];
  let next = 0;
  const passNotes = (end: number) => {
    for (const item of shown.slice(next, end))
      if (!isInHistory(item) && !read.some((other) => isSame(item, other))) joined.push(item);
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

function indexFrom(items: readonly Item[], start: number, matches: (item: Item) => boolean): number {
  for (let index = start; index < items.length; index++) {
    const item = items[index];
    if (item && matches(item)) return index;
  }
  return -1;
}

const isInHistory = (item: Item) => item.kind === "tool" || (isText(item) && !item.synthetic);

function isSame(shown: Item, read: Item): boolean {
  if (shown.kind === "note" && read.kind === "note") {
    return JSON.stringify(shown.note) === JSON.stringify(read.note);
  }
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
