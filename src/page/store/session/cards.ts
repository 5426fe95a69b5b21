import { callAskedFor } from "../../../shared/activity-texts/tool-texts.ts";
import {
  INTERACTION_LIMITS,
  type PermissionRequest,
} from "../../../shared/interactions/interaction-requests.ts";
import type { SessionTimeline } from "../../../shared/protocol/agent-events.ts";
import type { Card, Session } from "./session.ts";
import type { ToolItem, Turn } from "./turn.ts";

/** The host on this machine keeps to it, but agents on others may ask without end. */
const MOST_CARDS = INTERACTION_LIMITS.pendingRequestCount;

export function openCard(session: Session, card: Card): void {
  const others = session.cards.peek().filter(({ request }) => request.id !== card.request.id);
  if (others.length < MOST_CARDS) session.cards.value = [...others, card];
}

export function closeCard(session: Session, requestId: string): void {
  session.cards.value = session.cards.peek().filter(({ request }) => request.id !== requestId);
}

/** Where the answer goes. The session may have another id by now, since the person has edited an earlier request. */
export const answerPlace = ({ id }: Session, request: Card["request"]) => ({
  sessionId: id.peek() ?? request.sessionID,
  requestID: request.id,
});

/** The agent's own tool call that an open permission card is about. Those of subagents are not in the session's turns. */
export function askedTool(session: Session, requestId: string): ToolItem | undefined {
  const card = session.cards.peek().find(({ request }) => request.id === requestId);
  return card?.kind === "permission" && !card.request.subagent ? toolOf(session, card.request) : undefined;
}

/**
 * The tool call that a card is about. If the card does not name one, it is the waiting call with the same content.
 */
export function toolOf(
  session: Session,
  request: PermissionRequest,
  turns: readonly Turn[] = session.turns.peek(),
): ToolItem | undefined {
  if (request.call?.callID && !request.subagent) return session.shown.calls.get(request.call.callID);
  const waitingIn = ({ items }: Turn) =>
    items.peek().filter((item) => item.kind === "tool" && item.result.peek() === null) as ToolItem[];
  // Those of earlier turns were stopped and never get a result.
  const waiting = turns.map(waitingIn).findLast(({ length }) => length > 0) ?? [];
  // Those that were allowed already come last, since their time counts from then.
  waiting.sort((one, other) => (one.startedAt ?? 0) - (other.startedAt ?? 0));
  return callAskedFor(waiting, request);
}

/**
 * Combines the cards from the history with the present ones. Cards opened or answered while it was read are newer.
 */
export function showCards(session: Session, timeline: SessionTimeline, before: readonly Card[]): void {
  const shown = session.cards.peek();
  const isIn = (cards: readonly Card[], id: string) => cards.some(({ request }) => request.id === id);
  const read: Card[] = [
    ...(timeline.questions ?? []).map((request): Card => ({ kind: "question", request })),
    ...(timeline.permissions ?? []).map((request): Card => ({ kind: "permission", request })),
  ].slice(0, MOST_CARDS);
  const stillOpen = read
    .filter(({ request: { id } }) => !isIn(before, id) || isIn(shown, id))
    // An existing card is kept, since it may contain an offered rule that is not in the history.
    .map((card) => shown.find(({ request }) => request.id === card.request.id) ?? card);
  const opened = shown.filter(({ request: { id } }) => !isIn(before, id) && !isIn(read, id));
  session.cards.value = [...stillOpen, ...opened];
}
