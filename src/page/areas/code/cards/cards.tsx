import { useComputed } from "@preact/signals";
import { useLayoutEffect } from "preact/hooks";
import type { Card, Session } from "../../../store/session/session.ts";
import { focusConsole } from "../../../ui/keyboard/regions.ts";
import { useLeftAnswer } from "./begun-answer.ts";
import { PermissionCard } from "./permission-card.tsx";
import { QuestionCard } from "./question-card.tsx";
import "./cards.css";

/** The open cards of a session, the oldest first; cards of app views come last, since they can wait longest. */
export function Cards({ session }: { session: Session }) {
  useLeftAnswer(session);
  const first = useComputed(() => session.cards.value.toSorted((a, b) => waits(a) - waits(b))[0]);
  const card = first.value;
  useLayoutEffect(() => {
    // The answered card had the focus. The next card must not get it, or a key press could answer it by mistake.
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
