import type { ActivityState } from "../../../shared/protocol/shell-protocol.ts";
import { activityCopy } from "../../language.ts";
import type { Card, Session } from "../../store/session/session.ts";
import type { Sessions } from "../../store/sessions/sessions.ts";
import type { MarkState } from "../../ui/mark.tsx";

/** The mark for each state, for sessions without unseen news. */
export const MARKS: Record<ActivityState, MarkState> = {
  running: "runs",
  waiting: "waits",
  failed: "failed",
  finished: "idle",
  idle: "idle",
};

/** The state of an open session as the host tells it, except that the page learns earlier when it runs or waits. */
export function stateOf(session: Session, sessions: Sessions): { mark: MarkState; label: string } {
  const activities = sessions.activities.value;
  const activity = activities[session.id.value ?? session.draftId] ?? activities[session.draftId];
  const card = session.cards.value.find(holdsTurn);
  if (card) {
    const label =
      card.kind === "question"
        ? activityCopy.activityAwaitingAnswer()
        : activityCopy.activityAwaitingApproval();
    return { mark: "waits", label };
  }
  if (session.status.value === "running") {
    if (sessions.metaOf(session)?.elsewhere) return { mark: "runs", label: activityCopy.activityElsewhere() };
    const isCurrent = activity?.state === "running" && activity.label !== "";
    return { mark: "runs", label: isCurrent ? activity.label : activityCopy.activityStarting() };
  }
  const hasBroken = session.status.value === "error" || session.status.value === "cancelled";
  // A subagent may go on in the background.
  if (activity?.state === "running" && !hasBroken) return { mark: "runs", label: activity.label };
  const isOver = activity?.state === "finished" || activity?.state === "failed";
  if (isOver) {
    const label = activity.summary ? `${activity.label} · ${activity.summary}` : activity.label;
    return { mark: MARKS[activity.state], label };
  }
  if (session.status.value === "error") return { mark: "failed", label: activityCopy.runFailed() };
  if (session.status.value === "cancelled") return { mark: "idle", label: activityCopy.statusCancelled() };
  return { mark: "idle", label: activityCopy.statusIdle() };
}

/** A card of an app's view does not make the turn wait. */
const holdsTurn = (card: Card) => card.kind === "question" || card.request.lifetime !== "view";
