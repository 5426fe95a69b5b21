import { batch } from "@preact/signals";
import type { SessionMeta } from "../../../shared/protocol/agent-events.ts";
import type { BridgePush } from "../../../shared/protocol/bridge-push.ts";
import { applyAgentEvent } from "../session/agent-events.ts";
import type { Session } from "../session/session.ts";
import { beginRun } from "../session/turn-run.ts";
import { followIds } from "./changed-ids.ts";
import type { KnownSessions } from "./known-sessions.ts";

/** A list read just before a run began still shows the session as idle. */
const RUN_GRACE_MS = 5000;
const LOOK_AGAIN_MS = 2000;

/** Reads the host's list of sessions and updates those open in the page. */
export async function readList(known: KnownSessions): Promise<void> {
  const { archived, host, isKnown, list, opened, withheld } = known;
  const before = [...list.peek(), ...archived.peek()];
  const answer = await host.request("sessions/list", { includeArchived: true });
  const { sessions } = answer;
  host.settle();
  batch(() => {
    withheld.value = answer.withheld ?? 0;
    isKnown.value = true;
    archived.value = sessions.filter((meta) => meta.archived);
    takeList(
      known,
      sessions.filter((meta) => !meta.archived),
    );
    followIds(known, archived.value);
    for (const { id, cwd } of archived.value) {
      const session = opened.byKey(id);
      if (session) session.folder.value = cwd;
    }
    letGoneGo(known, before);
  });
}

/** Applies a pushed list, which has no archived sessions. */
export function takeChangedList(
  known: KnownSessions,
  push: Extract<BridgePush, { kind: "sessions-changed" }>,
): void {
  const { archived, list, withheld } = known;
  withheld.value = push.withheld ?? 0;
  const listed = new Set(push.sessions.map(({ id }) => id));
  const hasLost = list.peek().some(({ id }) => !listed.has(id));
  const hasBack = archived.peek().some(({ id }) => listed.has(id));
  // Only the complete list distinguishes archived sessions from deleted ones.
  if (hasLost || hasBack) void readList(known).catch(() => takeList(known, push.sessions));
  else takeList(known, push.sessions);
}

function takeList(known: KnownSessions, sessions: readonly SessionMeta[]): void {
  const { list, opened, readings } = known;
  const before = list.peek();
  list.value = sessions;
  followIds(known, sessions);
  for (const meta of sessions) {
    const session = opened.byKey(meta.id);
    if (!session) continue;
    session.folder.value = meta.cwd;
    readings.takeMeta(session, meta);
    // Its account has been confirmed meanwhile, so it can be read again.
    const isBack = session.history.peek() === "unavailable" && !before.some(({ id }) => id === meta.id);
    if (isBack) void readings.read(session);
    const wasElsewhere = before.some(({ id, elsewhere }) => id === meta.id && elsewhere);
    if (meta.elsewhere && joinRun(known, session)) void readings.read(session);
    if (meta.status === "idle") endMissedRun(known, session, wasElsewhere);
  }
  watchOthers(known);
}

/** Reads the list again while another program works on an open session, since that does not tell when its run ends. */
export function watchOthers(known: KnownSessions): void {
  clearTimeout(known.looking);
  if (!known.list.peek().some(({ id, elsewhere }) => elsewhere && known.opened.byKey(id))) return;
  known.looking = setTimeout(() => void readList(known).catch(() => undefined), LOOK_AGAIN_MS);
}

function endMissedRun(known: KnownSessions, session: Session, wasElsewhere: boolean): void {
  const { now, starting } = known;
  // The host lists a session as soon as its place exists, but the agent only starts when that is ready; and a request
  // may take long to reach a remote host.
  if (starting.peek().includes(session) || session.sent.peek()) return;
  const startedAt = session.startedAt.peek() ?? 0;
  if (session.status.peek() !== "running") return;
  if (!wasElsewhere && now() - startedAt <= RUN_GRACE_MS) return;
  applyAgentEvent(session, { type: "status", status: "idle" }, now());
  tellMissedEnd(known, session);
}

/** Tells of a run that has ended without an event, once its conversation shows how. */
export function tellMissedEnd({ missedEndListeners, readings }: KnownSessions, session: Session): void {
  void readings.read(session).then(() => {
    for (const listener of missedEndListeners) listener(session);
  });
}

function letGoneGo(known: KnownSessions, before: readonly SessionMeta[]): void {
  const { archived, goneListeners, list, opened } = known;
  const listed = new Set([...list.peek(), ...archived.peek()].map(({ id }) => id));
  for (const { id } of before) {
    const session = listed.has(id) ? undefined : opened.byKey(id);
    // Its id changes because the person has gone back to an earlier request.
    if (!session || session.isRewinding || session.id.peek() !== id) continue;
    for (const listener of goneListeners) listener(session);
    opened.letGo(session);
  }
}

/**
 * Shows a run whose beginning the page has missed, because it was loaded or disconnected at that time, or because
 * another program has begun it. Answers whether there was one to show.
 */
export function joinRun({ activity, now }: KnownSessions, session: Session): boolean {
  const ended = session.turns.peek().at(-1)?.endedAt ?? 0;
  if (session.status.peek() === "running" || now() - ended < RUN_GRACE_MS) return false;
  const row = activity.now.peek().sessions.find(({ id }) => id === session.id.peek());
  beginRun(session, row?.startedAt ?? now());
  return true;
}
