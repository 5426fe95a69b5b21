import type { TimelineNote } from "../../../shared/timeline/timeline-item.ts";
import type { Session } from "./session.ts";
import { type Item, newNote, newTurn, type TextItem, type ToolItem, type Turn } from "./turn.ts";

export function arrive(session: Session, item: Item): void {
  const turn = lastTurn(session);
  turn.items.value = [...turn.items.peek(), item];
  if (session.status.peek() === "running") session.arrived.push({ item });
}

export function note(session: Session, content: TimelineNote): void {
  arrive(session, newNote(content));
}

export function lastTurn(session: Session): Turn {
  const last = session.turns.peek().at(-1);
  if (last) return last;
  const first = newTurn(null);
  session.turns.value = [first];
  return first;
}

export function findTool(session: Session, callId: string): ToolItem | undefined {
  const found = findItem(session, (item) => item.kind === "tool" && item.callId === callId);
  return found?.kind === "tool" ? found : undefined;
}

/**
 * The newest matching item. Earlier turns are searched too, since a new request may arrive while a tool still runs.
 */
export function findItem(session: Session, matches: (item: Item) => boolean): Item | undefined {
  const turns = session.turns.peek();
  for (let index = turns.length - 1; index >= 0; index--) {
    const found = turns[index]?.items.peek().findLast(matches);
    if (found) return found;
  }
  return undefined;
}

export function finishText(item: TextItem, now: number): void {
  if (!item.growing.peek()) return;
  item.growing.value = false;
  item.endedAt = now;
}
