import { useSignalEffect } from "@preact/signals";
import { useRef } from "preact/hooks";
import { askedCall } from "../../../shared/activity-texts/tool-texts.ts";
import type { Session } from "../../store/session/session.ts";
import { useWorkbench } from "../../store/workbench.ts";
import { announce } from "../../ui/announce.tsx";
import { stateOf } from "./session-state.ts";

/**
 * Tells screen readers when the agent starts waiting and when it ends. Steps in between are not announced, since
 * there are too many.
 */
export function useStateAnnouncements(session: Session): void {
  const { panes, sessions } = useWorkbench();
  const last = useRef("");
  useSignalEffect(() => {
    const { mark, label } = stateOf(session, sessions);
    const card = session.cards.value[0];
    const detail =
      card?.kind === "permission"
        ? (askedCall(card.request) ?? card.request.description)
        : card?.request.questions[0]?.question;
    const state = `${mark} ${card?.request.id ?? ""}`;
    const isNew = last.current !== "" && last.current !== state;
    last.current = state;
    if (!isNew || mark === "runs") return;
    // The name is left out for the session that has the focus.
    const name = panes.focused.peek() === session ? "" : sessions.metaOf(session)?.title;
    announce([name, label, detail].filter(Boolean).join(": "));
  });
}
