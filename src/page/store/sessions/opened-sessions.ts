import { effect } from "@preact/signals";
import { DRAFT_PREFIX } from "../../../shared/sessions/draft-id.ts";
import { asString } from "../../../shared/text/json-values.ts";
import type { Choices } from "../kept/kept-drafts.ts";
import type { Layout } from "../kept/layout.ts";
import { STORED_AFTER_MS } from "../session/history.ts";
import { newSession, type Session } from "../session/session.ts";
import { dictationOf } from "../writing/dictation.ts";
import { writingOf } from "../writing/references.ts";
import { hasContent, joinWritings, NOTHING_WRITTEN } from "../writing/writing.ts";

/** So many sessions stay in memory after the person has left them, so that returning is fast. */
const KEPT_SESSIONS = 12;

/** What the session's unsent text was written for. The host knows the place and the modes of a session that exists. */
function choicesOf({ choices, folder, id, isPlaced, mode, model }: Session): Choices {
  if (id.value !== null) return choices.value;
  // Before the projects are known, no folder means nothing.
  const place = (folder.value !== "" || isPlaced) && { folder: folder.value };
  return { ...choices.value, ...place, mode: mode.value, ...(model.value && { model: model.value }) };
}

/**
 * When the session's text is stored, unless that is simply now: a text that was written after the last request must not
 * seem to be from before it, although the clock was set back since or a remote host's is ahead.
 */
function storedAt({ sent, turns, writtenAt }: Session): { at?: number } {
  if (writtenAt) return { at: writtenAt };
  const requestedAt = sent.peek() ? 0 : (turns.peek().findLast(({ request }) => request)?.request?.at ?? 0);
  const at = requestedAt + STORED_AFTER_MS;
  return at > Date.now() ? { at } : {};
}

/** Makes a session begin as its text was written for. */
export function takeChoices(session: Session, choices: Choices): void {
  session.choices.value = choices;
  if (session.id.peek() !== null) return;
  const model = asString(choices.model);
  if (typeof choices.folder === "string") {
    session.folder.value = choices.folder;
    session.isPlaced = true;
  }
  if (choices.mode === "plan") session.mode.value = choices.mode;
  if (model) session.model.value = model;
}

/** Whether the console has, or is about to get, something of the person's. */
export const isInUse = (session: Session) =>
  hasContent(session.writing.peek()) ||
  session.attaching.peek().length > 0 ||
  dictationOf(session).peek() !== null;

const newDraftId = () => DRAFT_PREFIX + crypto.randomUUID();

/** The sessions in the page's memory, each with its unsent texts. */
export interface OpenedSessions {
  byKey(key: string): Session | undefined;
  /** In the order of their last opening. */
  all(): Session[];
  /** Whether the session is not shown, and nothing goes on or waits in it. */
  isResting(session: Session): boolean;
  add(session: Session): void;
  /** Marks the session as opened now, so that it stays in memory longest. */
  touch(session: Session): void;
  /** Adds another id for the session; late events still have the old one. */
  addKey(session: Session, key: string): void;
  letGo(session: Session): void;
  /** Gives the new session being prepared another id, since a session has begun under the one that it has. */
  renewDraft(draftId: string): void;
  /** The new session being prepared; once it has started, another one. */
  draft(): Session;
}

export function createOpenedSessions(
  layout: Layout,
  isStarting: (session: Session) => boolean,
): OpenedSessions {
  const keys = new Map<string, Session>();
  /** Each session with the function that stops storing its unsent texts. */
  const opened = new Map<Session, () => void>();

  /**
   * The id under which the console's text is stored. A session that is starting uses its draft's id, so that the next
   * new one can be written already.
   */
  const draftKey = (session: Session) => session.id.value ?? (isStarting(session) ? session.draftId : "");

  const keepWriting = (session: Session) =>
    effect(() => {
      const mode = session.permissionMode.value;
      const unsent = session.writing.value;
      const sent = session.sent.value;
      const writing = { ...unsent, ...(sent && joinWritings([sent, unsent])) };
      const isWritten = hasContent(writing);
      const isDraft = session.id.value === null && isWritten;
      const choices = isWritten || isStarting(session) ? choicesOf(session) : {};
      const key = draftKey(session);
      layout.keepDraft(key, {
        ...writing,
        ...(mode && { permissionMode: mode }),
        ...storedAt(session),
        ...(isDraft && { draftId: session.draftId }),
        ...(Object.keys(choices).length > 0 && { choices }),
      });
      return () => {
        if (draftKey(session) !== key) layout.keepDraft(key, NOTHING_WRITTEN);
      };
    });
  const waitingKey = (session: Session) =>
    session.id.value ?? (isStarting(session) ? session.draftId : undefined);
  /**
   * Stores messages to be sent later, those that the agent has not read yet, and the first request of a new session.
   */
  const keepFollowUps = (session: Session) =>
    effect(() => {
      const key = waitingKey(session);
      if (!key) return undefined;
      const requests = isStarting(session) ? session.turns.value.flatMap(({ request }) => request ?? []) : [];
      // If the page is loaded anew meanwhile, the history tells by the time whether the agent has got it.
      const sent = requests.map((request) => ({
        ...writingOf(request),
        ...(request.at && { sentAt: request.at }),
      }));
      layout.keepFollowUps(key, [...sent, ...session.delivering.value, ...session.followUps.value]);
      return () => {
        if (waitingKey(session) !== key) layout.keepFollowUps(key, []);
      };
    });

  /** An edited request is only stored here once it is sent: its place in the conversation is about to go. */
  const saveSent = (session: Session) =>
    effect(() => {
      if (session.sent.value) queueMicrotask(layout.saveDrafts);
    });

  const letGo = (session: Session) => {
    opened.get(session)?.();
    opened.delete(session);
    for (const [key, keyed] of keys) if (keyed === session) keys.delete(key);
  };
  const isResting = (session: Session) =>
    session.id.peek() !== null &&
    !layout.panes.peek().includes(session.id.peek() ?? "") &&
    session.status.peek() !== "running" &&
    !isInUse(session) &&
    session.followUps.peek().length === 0;
  const letOldestGo = () => {
    // The last one is the session being opened now.
    const others = [...opened.keys()].slice(0, -1);
    const resting = others.filter(isResting);
    for (const session of resting.slice(0, Math.max(0, opened.size - KEPT_SESSIONS))) letGo(session);
  };

  const add = (session: Session) => {
    const sessionId = session.id.peek() ?? "";
    const { permissionMode, draftId: _, at, choices, ...writing } = layout.draftOf(sessionId);
    if (choices) takeChoices(session, choices);
    if (sessionId && at) session.writtenAt = at;
    session.writing.value = writing;
    session.permissionMode.value = permissionMode;
    session.followUps.value = layout.followUps().get(sessionId) ?? [];
    const ends = [keepWriting(session), keepFollowUps(session), saveSent(session)];
    keys.set(session.draftId, session);
    opened.set(session, () => {
      for (const end of ends) end();
    });
    letOldestGo();
  };

  return {
    byKey: (key) => keys.get(key),
    all: () => [...opened.keys()],
    isResting,
    add,
    touch(session) {
      const stopKeeping = opened.get(session);
      opened.delete(session);
      if (stopKeeping) opened.set(session, stopKeeping);
    },
    addKey: (session, key) => void keys.set(key, session),
    letGo,
    renewDraft(draftId) {
      const session = keys.get(draftId);
      if (!session || session.id.peek() !== null || isStarting(session)) return;
      keys.delete(draftId);
      session.draftId = newDraftId();
      keys.set(session.draftId, session);
    },
    draft() {
      const known = [...opened.keys()].find((session) => session.id.peek() === null && !isStarting(session));
      if (known) return known;
      const { draftId, attachments } = layout.draftOf("");
      // Its files are stored under its id.
      const isFree = draftId !== undefined && attachments.length > 0 && !keys.has(draftId);
      const session = newSession(isFree ? draftId : newDraftId(), null, "");
      add(session);
      return session;
    },
  };
}
