import { useComputed } from "@preact/signals";
import { useLayoutEffect } from "preact/hooks";
import type { Card, Session } from "../../../store/session/session.ts";
import { focusConsole } from "../../../ui/keyboard/regions.ts";
import { PermissionCard } from "./permission-card.tsx";
import { QuestionCard } from "./question-card.tsx";
import "./cards.css";

/** What the agent waits for, the oldest first. What belongs to an open app can wait longest. */
export function Cards({ session }: { session: Session }) {
  const first = useComputed(() => session.cards.value.toSorted((a, b) => waits(a) - waits(b))[0]);
  const card = first.value;
  useLayoutEffect(() => {
    // The card that held the focus is gone; the next one must not get it.
    if (document.activeElement === document.body) focusConsole();
  }, [card]);
  if (!card) return null;
  const others = session.cards.value.length - 1;
  return card.kind === "permission" ? (
    <PermissionCard key={card.request.id} session={session} card={card} others={others} />
  ) : (
    <QuestionCard key={card.request.id} session={session} request={card.request} others={others} />
  );
}

const waits = (card: Card) => Number(card.kind === "permission" && card.request.lifetime === "view");
