import type { PermissionRequest } from "../../../shared/interactions/interaction-requests.ts";
import type { SessionTimeline } from "../../../shared/protocol/agent-events.ts";
import { toolCommand } from "../../../shared/shell-texts/tool-texts.ts";
import { findItem, findTool } from "./items.ts";
import type { Card, Session } from "./session.ts";
import type { Item, ToolItem } from "./turn.ts";

export function openCard(session: Session, card: Card): void {
  const others = session.cards.peek().filter(({ request }) => request.id !== card.request.id);
  session.cards.value = [...others, card];
}

export function closeCard(session: Session, requestId: string): void {
  session.cards.value = session.cards.peek().filter(({ request }) => request.id !== requestId);
}

export function refuseTool(session: Session, requestId: string): void {
  const card = session.cards.peek().find(({ request }) => request.id === requestId);
  const tool = card?.kind === "permission" ? toolOf(session, card.request) : undefined;
  if (tool) tool.isRefused.value = true;
}

/** The call that a card is about. Not every card names it; then it is the waiting one that does the same. */
export function toolOf(
  session: Session,
  { call, tool, description }: PermissionRequest,
): ToolItem | undefined {
  if (call?.callID) return findTool(session, call.callID);
  const waits = (item: Item) => item.kind === "tool" && item.name === tool && item.result.peek() === null;
  const isIt = (item: Item) => waits(item) && item.kind === "tool" && toolCommand(item.args) === description;
  const found = findItem(session, isIt) ?? findItem(session, waits);
  return found?.kind === "tool" ? found : undefined;
}

/** Cards opened or answered while the history was read are newer than what it says of them. */
export function showCards(session: Session, timeline: SessionTimeline, before: readonly Card[]): void {
  const shown = session.cards.peek();
  const isIn = (cards: readonly Card[], id: string) => cards.some(({ request }) => request.id === id);
  const read: Card[] = [
    ...(timeline.questions ?? []).map((request): Card => ({ kind: "question", request })),
    ...(timeline.permissions ?? []).map((request): Card => ({ kind: "permission", request })),
  ];
  const stillOpen = read
    .filter(({ request: { id } }) => !isIn(before, id) || isIn(shown, id))
    // The card that is there may carry an offer, which the history does not tell.
    .map((card) => shown.find(({ request }) => request.id === card.request.id) ?? card);
  const opened = shown.filter(({ request: { id } }) => !isIn(before, id) && !isIn(read, id));
  session.cards.value = [...stillOpen, ...opened];
}
