import type { SessionMeta } from "../../../shared/protocol/agent-events.ts";
import { isUnbegun } from "../../../shared/sessions/draft-id.ts";
import { giveBack, type Session, takeOut } from "../session/session.ts";
import { hasContent, joinWritings } from "../writing/writing.ts";
import type { KnownSessions } from "./known-sessions.ts";
import { isInUse, takeChoices } from "./opened-sessions.ts";

/** Sets the session's id, at its start or after the person has gone back to an earlier request. */
export function nameSession(known: KnownSessions, session: Session, sessionId: string): void {
  known.opened.addKey(session, sessionId);
  // This page itself has sent what an earlier one had stored.
  known.layout.perhapsSent.delete(session.draftId);
  const former = session.id.peek();
  if (former !== null) {
    // What is written beside the conversation may not have been opened yet.
    if (former !== sessionId) known.layout.moveTexts(former, sessionId);
    void readMarks(known, session, sessionId);
  }
  session.id.value = sessionId;
  known.starting.value = known.starting.peek().filter((other) => other !== session);
}

export async function readMarks({ host }: KnownSessions, session: Session, sessionId: string): Promise<void> {
  // The conversation can be shown without chapters.
  const answer = await host.request("app/sessions/chapters", { sessionId }).catch(() => null);
  if (answer) session.marks.value = answer.chapters;
}

/**
 * Takes sessions and their unsent texts along to the ids in the list. These are new to the page if it ended right
 * after the person had gone back to an earlier request, or if that happened in another program.
 */
export function followIds(known: KnownSessions, listed: readonly SessionMeta[]): void {
  const { layout, opened, readings } = known;
  const written = layout.writtenFor();
  for (const { id, formerIds = [] } of listed) {
    for (const former of formerIds) {
      const sent = layout.perhapsSent.get(former);
      if (sent && layout.perhapsSent.delete(former)) {
        opened.renewDraft(former);
        takeOut(opened.draft(), sent);
      }
      const session = opened.byKey(former);
      const isBehind = session?.id.peek() === former;
      if (!isBehind && !written.has(former)) continue;
      const present = opened.byKey(id);
      // The answer to the person's own step will tell the id.
      if (isBehind && (session.isRewinding || present)) continue;
      // When its id and the list arrive together, a session's own text is still stored under the former id.
      const isOwn = !isBehind && present === session;
      const [shown, left] = isBehind ? [session, layout.draftOf(id)] : [present, layout.draftOf(former)];
      if (shown && !isOwn && hasContent(left)) giveBack(shown, left);
      if (!isBehind) {
        layout.moveTexts(former, id);
        continue;
      }
      nameSession(known, session, id);
      void readings.read(session);
    }
  }
}

/**
 * There is only one new session to be prepared: if the person has written for the next one while this one was starting
 * in vain, its texts join those of the next. Otherwise the answer is false, and this one takes the next one's place, so
 * that all that was chosen for it stays.
 */
export function joinNext(known: KnownSessions, session: Session): boolean {
  const { goneListeners, opened, starting } = known;
  const isNext = (other: Session) => other.id.peek() === null && !starting.peek().includes(other);
  const next = opened.all().find(isNext);
  if (!next) return false;
  if (!isInUse(next)) {
    opened.letGo(next);
    for (const listener of goneListeners) listener(next, session);
    return false;
  }
  opened.letGo(session);
  returnUnbegun(known, session.draftId);
  next.problem.value = session.problem.peek();
  starting.value = starting.peek().filter((other) => other !== session);
  for (const listener of goneListeners) listener(session);
  return true;
}

/**
 * Returns the texts for a session that never began to the new session's console. As long as the page that has sent the
 * first request has the session open, it does so itself.
 */
export function returnUnbegun({ layout, opened }: KnownSessions, draftId: string): void {
  if (!isUnbegun(draftId) || opened.byKey(draftId) || !layout.writtenFor().has(draftId)) return;
  const { choices } = layout.draftOf(draftId);
  const draft = opened.draft();
  if (choices && !hasContent(draft.writing.peek())) takeChoices(draft, choices);
  giveBack(draft, joinWritings(layout.takeWaiting(draftId)));
}
